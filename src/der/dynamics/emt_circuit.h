#pragma once

#include "der/dynamics/emt.h"

namespace der {

/// The converter as a voltage source behind its filter, the grid, and the capacitor on the DC side.
/// Vectors stand still.
class EmtCircuit {
 public:
  /// Starts in the steady state of a current into a grid at its rated voltage and the angle 0. The
  /// inverter must outlive the circuit.
  EmtCircuit(const EMTInverter& inverter, const EmtScenario& scenario, Complex i0);

  Complex i;            ///< A, through the filter
  Complex v_converter;  ///< V, held until it is changed
  double vdc;           ///< V

  /// Voltage at the connection, V.
  Complex v() const { return v_grid_ + Rg_ * i + Lg_ * slope(i, v_grid_); }

  /// Goes through the sampling period with that number.
  void advance(double sample);

 private:
  Complex grid_voltage(double t, double angle);
  Complex slope(Complex current, Complex v_grid) const {
    return (v_converter - v_grid - R_ * current) / L_;
  }
  void charge(double t, double h);

  const EMTInverter& inverter_;
  Schedule<Phases> grid_v_;
  Schedule<double> grid_f_;
  Schedule<double> grid_phase_;
  Schedule<double> p_pv_;
  double vpk_;
  double Rg_;
  double Lg_;
  double R_;  // of the grid and the filter
  double L_;
  double angle_ = 0;  // of the grid
  Complex v_grid_;
};

}  // namespace der
