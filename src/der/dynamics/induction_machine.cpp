#include "der/dynamics/induction_machine.h"

namespace der::rms {
namespace {

constexpr Complex j{0, 1};
constexpr InductionMachine::State standstill = {0, 0, 1};

}  // namespace

Complex InductionMachine::z() const {
  if (!connected) return INF;
  return Complex(circuit.data().rs, circuit.transient().X_transient) / scale.sr;
}

// The load torque becomes what the machine carries at its operating point.
InductionMachine::State InductionMachine::init(Complex V, Complex S) {
  connected = !starts_later();
  if (!connected || V == 0.0) return standstill;
  const auto [X_transient, X_open, T0_omega] = circuit.transient();
  const Complex I = -std::conj(S / V) / scale.sr;  // absorbed
  const Complex E = V - Complex(circuit.data().rs, X_transient) * I;
  if (std::abs(E) < 1e-9) return standstill;
  const double slip = (-(E - j * (X_open - X_transient) * I) / (j * E * T0_omega)).real();
  const double Te = (E * std::conj(I)).real();
  if (t0 <= 0) {
    t0 = Te;
  } else if (1 - slip > 1e-9) {
    t0 = Te / std::pow(1 - slip, k);
  }
  return {E.real(), E.imag(), slip};
}

Drive InductionMachine::drive(const State& x, double) const {
  return {1, connected ? Complex(x[0], x[1]) : 0};
}

double InductionMachine::load_torque(double slip) const {
  return t0 > 0 ? t0 * std::pow(std::max(0.0, 1 - slip), k) : t0;
}

InductionMachine::State InductionMachine::deriv(const State& x, const Terminal& at, double) const {
  if (!connected) return {};
  const auto [er, ei, slip] = x;
  const auto [X_transient, X_open, T0_omega] = circuit.transient();
  const Complex E(er, ei);
  const Complex I = -at.I / scale.sr;
  const Complex flux = (E - (X_open - X_transient) * Complex(-I.imag(), I.real())) / T0_omega;
  const Complex dE = -scale.wb * (flux + slip * Complex(-ei, er));
  const double Te = times(E, std::conj(I)).real();
  double ds = (load_torque(slip) - Te) / (2 * H);
  if (slip >= 1 && ds > 0) ds = 0;  // the load does not turn it backwards
  return {dE.real(), dE.imag(), ds};
}

std::array<double, 6> InductionMachine::outputs(const State& x, const Terminal& at, double) const {
  const auto [P, Q, I] = delivered(at, scale.sr);
  const double Te = connected ? -times(Complex(x[0], x[1]), std::conj(at.I)).real() / scale.sr : 0;
  return {P, Q, I, x[2], 1 - x[2], Te};
}

}  // namespace der::rms
