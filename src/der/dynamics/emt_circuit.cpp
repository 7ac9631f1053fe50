#include "der/dynamics/emt_circuit.h"

#include <algorithm>
#include <numbers>

namespace der {

EmtCircuit::EmtCircuit(const EMTInverter& inverter, const EmtScenario& scenario, Complex i0)
    : i(i0),
      vdc(inverter.dc_link ? inverter.v_dc_ref : inverter.v_dc_fixed),
      inverter_(inverter),
      grid_v_(scenario.grid_v),
      grid_f_(scenario.grid_f.value_or(inverter.f)),
      grid_phase_(scenario.grid_phase),
      p_pv_(scenario.p_pv.value_or(0.0)),
      vpk_(inverter.vpk()),
      Rg_(inverter.Rg()),
      Lg_(inverter.Lg()),
      R_(inverter.Rf() + Rg_),
      L_(inverter.Lf() + Lg_),
      v_grid_(grid_voltage(0, angle_)) {
  const double w = inverter.wb();
  // Held over a sampling period, it has to be that of the period's middle.
  v_converter = (vpk_ + Complex(R_, w * L_) * i) * std::polar(1.0, w * inverter.ts / 2);
}

Complex EmtCircuit::grid_voltage(double t, double angle) {
  const Phases& amplitudes = grid_v_.at(t);
  Phases v = ab_to_abc(vpk_ * std::polar(1.0, angle + grid_phase_.at(t)));
  for (int phase = 0; phase < 3; ++phase) v[phase] *= amplitudes[phase];
  return abc_to_ab(v);
}

// Steps by the Runge-Kutta method of fourth order.
void EmtCircuit::advance(double sample) {
  const int steps = inverter_.substeps;
  const double h = inverter_.ts / steps;
  const auto time = [&](double step) {
    return std::max((sample + step / steps) * inverter_.ts, 0.0);
  };
  for (int step = 0; step < steps; ++step) {
    const double turn = 2 * std::numbers::pi * grid_f_.at(time(step)) * h;
    // Two of the four slopes belong to the middle, and the end is where the next step begins.
    const Complex v_middle = grid_voltage(time(step + 0.5), angle_ + turn / 2);
    const Complex v_end = grid_voltage(time(step + 1), angle_ + turn);
    const Complex k1 = slope(i, v_grid_);
    const Complex k2 = slope(i + h / 2 * k1, v_middle);
    const Complex k3 = slope(i + h / 2 * k2, v_middle);
    const Complex k4 = slope(i + h * k3, v_end);
    if (inverter_.dc_link) charge(time(step), h);
    i += h / 6 * (k1 + 2.0 * (k2 + k3) + k4);
    angle_ += turn;
    v_grid_ = v_end;
  }
}

void EmtCircuit::charge(double t, double h) {
  const double exported = 1.5 * std::real(v_converter * std::conj(i));
  vdc += h * (p_pv_.at(t) - exported) / (inverter_.c_dc * std::max(vdc, 1.0));
}

}  // namespace der
