#include "der/dynamics/static_var_comp.h"

namespace der::rms {

double StaticVarComp::droop() const {
  constexpr double least_range = 1e-9;
  return slope / std::max(icap() > 0 ? icap() : iind(), least_range);
}

StaticVarComp::State StaticVarComp::init(Complex V, Complex S) {
  lock = PhaseLock(wn_pll, zeta, scale.wb);
  vref = v_set;
  const double vm = std::abs(V);
  const double ir = vm > 0 ? S.imag() / scale.sr / vm : 0;
  const double y = svc && vm > 0 ? ir / vm : ir;
  return {std::arg(V), 0, vm, y, y};
}

Drive StaticVarComp::drive(const State& x, double) const {
  const Complex turn = std::polar(1.0, x[0]);
  return {turn, Complex(turn.imag(), -turn.real()) * (current(x) * scale.sr)};
}

StaticVarComp::State StaticVarComp::deriv(const State& x, const Terminal& at, double) const {
  const auto [theta, xp, vm, xi, y] = x;
  const auto [dw, dtheta, dxp] = lock.follow(at, xp, scale.wb);
  const double error = vref - vm - droop() * vm * current(x);
  const double wanted = kp * error + xi;
  const double low = -iind();
  const double high = icap();
  const bool saturated = (wanted >= high && error > 0) || (wanted <= low && error < 0);
  return {dtheta, dxp, (std::sqrt(std::norm(at.V)) - vm) / tau_v, saturated ? 0 : ki * error,
          (clip(wanted, low, high) - y) / tau_i};
}

std::array<double, 5> StaticVarComp::outputs(const State& x, const Terminal& at, double) const {
  const auto [P, Q, I] = delivered(at, scale.sr);
  return {P, Q, I, x[2], current(x)};
}

}  // namespace der::rms
