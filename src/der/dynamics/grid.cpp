#include "der/dynamics/grid.h"

namespace der::rms {

Grid::State Grid::init(Complex V, Complex S) {
  const Complex I = V == 0.0 ? 0 : std::conj(S / V);
  const Complex E = V + zth * I;
  e0 = std::abs(E);
  th0 = std::arg(E);
  return {0};
}

Drive Grid::drive(const State& x, double t) const {
  const Complex turn = std::polar(1.0, th0 + x[0]);
  return {turn, (v_profile ? e0 * v_profile(t) : e0) * turn};
}

Grid::State Grid::deriv(const State&, const Terminal&, double t) const {
  return {scale.wb * (f(t) - 1)};
}

std::array<double, 4> Grid::outputs(const State&, const Terminal& at, double t) const {
  const auto [P, Q, I] = delivered(at, scale.sr);
  return {P, Q, I, f(t)};
}

}  // namespace der::rms
