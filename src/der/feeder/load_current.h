#pragma once

#include "der/feeder/feeder.h"

namespace der {

/// A load made ready for many voltages.
class LoadModel {
 public:
  /// `v_nom` is the nominal voltage of its bus between phase and neutral, V. Throws a KeyError that
  /// names a phase or pair of phases that the connection of the load does not have.
  LoadModel(const Load& load, double v_nom);

  /// The current drawn from each phase at these voltages, A. An element with an end on a phase
  /// without voltage draws none.
  PhaseVector current(const PhaseVector& V) const;

  /// Shares a power at nominal voltage, kVA, equally among the phases or pairs that the load names.
  void set_power(Complex kva);

 private:
  Complex element_current(int element, Complex v) const;

  bool delta_;
  // By phase in star, by first phase in delta: the conjugate power at nominal voltage, VA.
  PhaseVector power_ = {};
  PhaseMask present_ = {};
  // Shares of constant impedance, current and power, for volts instead of per unit.
  double z_;
  double i_;
  double p_;
};

inline PhaseVector load_current(const Load& load, const PhaseVector& V, double v_nom,
                                double scale) {
  return LoadModel(load, v_nom).current(V) * scale;
}

}  // namespace der
