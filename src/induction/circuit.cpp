#include "induction/circuit.h"

#include <algorithm>

#include "base/error.h"

namespace induction {
namespace {

constexpr Complex j{0, 1};

/// Root of a function that has different signs at a and b: false position, in which an end that
/// stays counts half (Illinois), so that it is as quick as a secant and as sure as a bisection.
template <class Function>
double root(const Function& f, double a, double b) {
  double fa = f(a);
  double fb = f(b);
  for (int step = 0; step < 100 && fb != 0; ++step) {
    const double next = b - fb * (b - a) / (fb - fa);
    const bool settled = std::abs(next - b) <= 1e-15 * std::abs(next);
    const double f_next = f(next);
    if ((f_next > 0) != (fb > 0)) {
      a = b;
      fa = fb;
    } else {
      fa /= 2;
    }
    b = next;
    fb = f_next;
    if (settled) break;
  }
  return b;
}

}  // namespace

Circuit::Circuit(const CircuitData& data) : data_(data) {
  if (!(data.xm > 0) || !(data.rr > 0))
    throw value_error("machine asynchrone : Xm et Rr doivent être positifs");
  const Complex stator(data.rs, data.xs);
  const Complex divider = j * data.xm / (stator + j * data.xm);
  z_thevenin_ = divider * stator + j * data.xr;
  emf2_ = std::norm(divider);
  // The air gap passes most power when rr/s matches the impedance before it.
  s_tmax_ = std::clamp(data.rr / std::abs(z_thevenin_), 1e-6, 1.0);
}

// Rotor terms are multiplied by the slip, so that synchronous speed needs no case of its own.
Complex Circuit::z(double s) const {
  const auto& [rs, xs, xm, rr, xr] = data_;
  return Complex(rs, xs) + j * xm * Complex(rr, s * xr) / Complex(rr, s * (xm + xr));
}

double Circuit::te1(double s) const {
  return emf2_ * data_.rr * s / std::norm(data_.rr + s * z_thevenin_);
}

Circuit::Steady Circuit::steady(Complex v, double s) const {
  const Complex Z = z(s);
  if (Z == 0.0) throw division_error("machine asynchrone : impédance nulle");
  const Complex i = v / Z;
  return {.S = v * std::conj(i), .Te = std::norm(v) * te1(s), .i = i};
}

Circuit::Slip Circuit::solve_slip(Complex v, double t0, double k) const {
  if (std::abs(t0) < 1e-12) return {0, true};
  const bool motor = t0 > 0;
  const double v2 = std::norm(v);
  const auto surplus = [&](double s) {
    return v2 * te1(s) - (motor ? t0 * std::pow(1 - s, k) : t0);
  };
  // Torque rises with the slip between the two extremes, so the stable point lies between them.
  const double limit = motor ? s_tmax() : s_tmin();
  const bool carried = v2 >= 1e-12 && (motor ? surplus(limit) >= 0 : surplus(limit) <= 0);
  if (!carried) return {motor ? 1.0 : limit, false};
  return {root(surplus, 0, limit), true};
}

Circuit::Summary Circuit::summary(std::optional<double> t0, double k) const {
  const Steady start = steady(1, 1);
  Summary summary{.I_start = std::abs(start.i),
                  .T_start = start.Te,
                  .T_max = te1(s_tmax()),
                  .s_Tmax = s_tmax(),
                  .Z_start = z(1),
                  .load = {}};
  if (t0) {
    const auto [s, ok] = solve_slip(1, *t0, k);
    const auto [S, Te, i] = steady(1, s);
    const double apparent = std::abs(S);
    summary.load = {.s = s,
                    .ok = ok,
                    .P = S.real(),
                    .Q = S.imag(),
                    .I = std::abs(i),
                    .cosphi = apparent > 0 ? S.real() / apparent : 1};
  }
  return summary;
}

Circuit::Transient Circuit::transient() const {
  const auto& [rs, xs, xm, rr, xr] = data_;
  return {.X_transient = xs + xm * xr / (xm + xr), .X_open = xs + xm, .T0_omega = (xr + xm) / rr};
}

}  // namespace induction
