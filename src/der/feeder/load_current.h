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
  /// What a load whose phases or pairs are alike draws from one phase of a balanced voltage.
  PhaseValues<1> current(const PhaseValues<1>& V) const {
    if (!delta_) return {element_current(0, V[0])};
    return {times(1.0 - A, element_current(0, times(1.0 - A2, V[0])))};
  }

  /// Shares a power at nominal voltage, kVA, equally among the phases or pairs that the load names.
  void set_power(Complex kva);

 private:
  // The current conj(S / v), where S follows |v| by its three shares.
  Complex element_current(int element, Complex v) const {
    const double square = std::norm(v);
    if (square == 0) return 0;
    double siemens_per_va = z_ + p_ / square;
    if (i_ != 0) siemens_per_va += i_ / std::sqrt(square);
    return times(power_[element], v) * siemens_per_va;
  }

  bool delta_;
  // By phase in star, by first phase in delta: the conjugate power at nominal voltage, VA.
  PhaseVector power_ = {};
  PhaseMask present_ = {};
  // Shares of constant impedance, current and power, for volts instead of per unit.
  double z_;
  double i_;
  double p_;
};

}  // namespace der
