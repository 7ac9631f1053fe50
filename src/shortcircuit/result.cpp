#include "shortcircuit/result.h"

#include <numbers>

#include "circuit/parts.h"

std::array<Complex, 3> phases(const std::array<Complex, 3>& sequences) {
  static const Complex a = std::polar(1.0, 2 * std::numbers::pi / 3);
  static const Complex a2 = a * a;
  const auto& [zero, positive, negative] = sequences;
  return {zero + positive + negative, zero + a2 * positive + a * negative,
          zero + a * positive + a2 * negative};
}

namespace {

Complex value(const ShortCircuitResult::PortValues& values, const Port& port, Complex otherwise) {
  const auto at = static_cast<std::size_t>(place(port));
  return at < values.size() ? values[at] : otherwise;
}

}  // namespace

// A port that the calculation did not reach keeps the voltage of the source.
Complex ShortCircuitResult::voltage_at_rest(const Port& port) const {
  return value(port_rest, port, E);
}

Complex ShortCircuitResult::voltage_before(const Port& port) const {
  return island ? voltage_at_rest(port) : value(port_E, port, E);
}

Complex ShortCircuitResult::port_voltage(const Port& port, int sequence) const {
  const Complex before = sequence == 1   ? value(port_E, port, E)
                         : sequence == 0 ? value(port_shift, port, 0)
                                         : 0;
  return before - I.at(sequence) * value(port_v.at(sequence), port, 0);
}

std::array<Complex, 3> ShortCircuitResult::phase_voltages(const Port& port) const {
  return phases({port_voltage(port, 0), port_voltage(port, 1), port_voltage(port, 2)});
}
