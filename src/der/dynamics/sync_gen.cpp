#include "der/dynamics/sync_gen.h"

namespace der::rms {
namespace {

// On the axis 90 degrees behind the internal voltage.
double direct_axis(Complex I, Complex turn) { return -times(I, std::conj(turn)).imag(); }

}  // namespace

SyncGen::State SyncGen::init(Complex V, Complex S) {
  const Complex I = std::conj(S / V) / scale.sr;
  impedance = {ra, xd_p};
  const Complex E = V + impedance * I;
  pref = (E * std::conj(I)).real();
  const double efd0 = std::abs(E) + (xd - xd_p) * direct_axis(I, E / std::abs(E));
  vref = std::abs(V) + (Ka != 0 ? efd0 / Ka : 0);
  return {std::arg(E), 1, pref, std::abs(E), efd0, 0, 0};
}

Drive SyncGen::drive(const State& x, double) const {
  const Complex turn = std::polar(1.0, x[0]);
  return {turn, x[3] * turn};
}

SyncGen::State SyncGen::deriv(const State& x, const Terminal& at, double) const {
  const auto [delta, omega, pm, eq, efd, pss_w, pss_l] = x;
  const auto [vs, dw, dl] = stabilise(omega, pss_w, pss_l);
  const Complex I = at.I / scale.sr;
  const double pe = eq * times(at.turn, std::conj(I)).real();
  State dx = {scale.wb * (omega - 1), (pm - pe - D * (omega - 1)) / (2 * H), 0, 0, 0, dw, dl};
  if (has_governor()) dx[2] = held((pref - (omega - 1) / *R - pm) / Tg, pm, 0, pmax);
  if (Td0p.value_or(0) != 0) {
    dx[3] = (efd - eq - (xd - xd_p) * direct_axis(I, at.turn)) / *Td0p;
  }
  if (Ka != 0) {
    const double error = vref - std::sqrt(std::norm(at.V)) + vs;
    dx[4] = held((Ka * error - efd) / Ta, efd, efd_min, efd_max);
  }
  return dx;
}

// The speed deviation through a washout and a lead-lag.
SyncGen::Stabiliser SyncGen::stabilise(double omega, double pss_w, double pss_l) const {
  if (Kpss == 0) return {0, 0, 0};
  const double washed = Kpss * (omega - 1) - pss_w;
  const bool leads = T2 > 0;
  const double behind = washed - pss_l;
  const double out = leads ? pss_l + T1 / T2 * behind : washed;
  return {clip(out, -vs_max, vs_max), washed / Tw, leads ? behind / T2 : 0};
}

std::array<double, 8> SyncGen::outputs(const State& x, const Terminal& at, double) const {
  const auto [delta, omega, pm, eq, efd, pss_w, pss_l] = x;
  const auto [P, Q, I] = delivered(at, scale.sr);
  return {P, Q, I, omega, delta, pm, efd, stabilise(omega, pss_w, pss_l).vs};
}

}  // namespace der::rms
