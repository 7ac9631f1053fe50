#include "der/dynamics/grid_forming.h"

namespace der::rms {

GridForming::State GridForming::init(Complex V, Complex S) {
  const Complex I = std::conj(S / V) / scale.sr;
  impedance = {rc, xc};
  const Complex E = V + impedance * I;
  pref = S.real() / scale.sr;
  qref = S.imag() / scale.sr;
  vset = std::abs(E);
  return {std::arg(E), 1, pref, qref, vset, 0, battery ? battery->data().soc : 0, 0};
}

Drive GridForming::drive(const State& x, double) const {
  const Complex turn = std::polar(1.0, x[0]);
  return {turn, x[4] * turn};
}

PowerRange GridForming::range(const State& x) const {
  return PowerRange{pmin, pmax}.with(battery, {x[6], x[7]}, s_mva);
}

double GridForming::frequency(const State& x) const {
  const auto& [delta, omega, pf, qf, e, xl, soc, v1] = x;
  return mode == Mode::droop ? 1 + mp * (pref - pf) + xl + w_bias : omega;
}

GridForming::State GridForming::deriv(const State& x, const Terminal& at, double) const {
  const auto [delta, omega, pf, qf, e, xl, soc, v1] = x;
  const Complex S = times(at.V, std::conj(at.I)) / scale.sr;
  const double p = S.real();
  const auto [low, high] = range(x);
  State dx = {};
  dx[0] = scale.wb * (frequency(x) - 1);
  if (mode == Mode::vsm) dx[1] = (pref - p - (omega - 1 - w_bias - xl) / mp) / (2 * H);
  dx[2] = (p - pf) / tau_f;
  dx[3] = (S.imag() - qf) / tau_f;
  dx[4] = (vset + v_bias + mq * (qref - qf) - e) / tau_v;
  const double k = ki_lim * mp;
  if (xl < 0 || pf > high) {
    dx[5] = k * (high - pf);
  } else if (xl > 0 || pf < low) {
    dx[5] = k * (low - pf);
  }
  if (battery) {
    const Battery::Derivatives flow = battery->derivatives(p * s_mva * 1000, {soc, v1});
    dx[6] = flow.soc;
    dx[7] = flow.v1;
  }
  return dx;
}

void GridForming::end_step(State& x, double dt) const {
  double& xl = x[5];
  if (xl == 0) return;
  const double pf = x[2];
  const auto [low, high] = range(x);
  const double step = ki_lim * mp * dt;  // the next one would carry it beyond 0
  if (low <= pf && pf <= high && -step * (high - pf) <= xl && xl <= step * (pf - low)) xl = 0;
}

std::array<double, 6> GridForming::outputs(const State& x, const Terminal& at, double) const {
  const auto [P, Q, I] = delivered(at, scale.sr);
  return {P, Q, I, frequency(x), x[6], at.limited ? 1.0 : 0.0};
}

}  // namespace der::rms
