#include "server/answer.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/numbers.h"
#include "base/texts.h"
#include "base/xml.h"
#include "request/answer_format.h"

namespace {

using answer_format::append_line;
using answer_format::append_number;
using answer_format::num;

// Radians, from -pi to pi. Adding 0 takes the sign off a zero, which would turn the angle of a
// negative real to -pi.
double angle(Complex z) { return z == 0.0 ? 0.0 : std::arg(Complex(z.real(), z.imag() + 0.0)); }

// Magnitude and angle on one line. What is tiny beside the scale is rounding noise, and its angle
// says nothing.
void append_phasor(std::string& answer, const std::string& name, Complex z, double scale) {
  if (std::abs(z) < 1e-9 * std::max(1.0, scale)) z = 0;
  append_number(answer, name, std::abs(z));
  answer.pop_back();
  const bool prefixed = name.starts_with("sc-");
  append_number(answer, prefixed ? "sc-phase" + name.substr(3) : "phase" + name, angle(z));
}

void append_impedance(std::string& answer, std::string_view tag, Complex Z) {
  append_line(answer, tag, is_inf(Z) ? "inf" : "[" + num(Z.real()) + ", " + num(Z.imag()) + "]");
}

std::string converter_list(const ShortCircuitResult& sc) {
  std::vector<std::string> items;
  for (const ConverterContribution& converter : sc.converters) {
    const double amperes = numbers::finite_or_zero(converter.Isk);
    items.push_back(converter.name + " " + numbers::fixed(amperes, 0) + " A");
  }
  return texts::join(items, ", ");
}

void append_short_circuit(std::string& answer, const ShortCircuitResult& sc) {
  answer += "<shortCircuit>\n";
  append_line(answer, "sc-type", sc.type);
  append_line(answer, "sc-phase", sc.phase);
  append_line(answer, "sc-fault-port-Id", std::to_string(sc.fault_port));
  append_number(answer, "sc-c", sc.c);
  append_number(answer, "sc-Un", sc.Un);
  append_number(answer, "sc-E", sc.E);
  append_number(answer, "sc-Ik", sc.Ik);
  append_number(answer, "sc-ip", sc.ip);
  append_number(answer, "sc-kappa", sc.kappa);
  append_number(answer, "sc-Sk", sc.Sk);
  if (sc.Ib_break) append_number(answer, "sc-Ibreak", *sc.Ib_break);
  if (sc.Ik_steady) append_number(answer, "sc-Ik-steady", *sc.Ik_steady);
  if (!sc.converters.empty()) {
    append_number(answer, "sc-IkPF", sc.Ik_PF);
    append_line(answer, "sc-converters", std::to_string(sc.converters.size()));
    append_line(answer, "sc-converter-list", xml::escape(converter_list(sc)));
  }
  append_impedance(answer, "sc-Z1", sc.Z1);
  append_impedance(answer, "sc-Z2", sc.Z2);
  append_impedance(answer, "sc-Z0", sc.Z0);
  const std::pair<const char*, Complex> phasors[] = {
      {"sc-Ia", sc.Ia},   {"sc-Ib", sc.Ib},   {"sc-Ic", sc.Ic},  {"sc-IE", sc.IE},
      {"sc-I0", sc.I[0]}, {"sc-I1", sc.I[1]}, {"sc-I2", sc.I[2]}};
  for (const auto& [name, phasor] : phasors) append_phasor(answer, name, phasor, sc.Ik);
  for (const auto& [type, current] : sc.all) append_number(answer, "sc-Ik-" + type, current);
  answer += "</shortCircuit>\n";
}

double largest(const std::array<Complex, 3>& phasors) {
  return std::max({std::abs(phasors[0]), std::abs(phasors[1]), std::abs(phasors[2])});
}

void append_fault_values(std::string& answer, const FaultValues& sc) {
  const double current = std::max(largest(sc.I), largest(sc.Iseq));
  const double voltage = largest(sc.U);
  for (int phase = 0; phase < 3; ++phase) {
    const char letter = static_cast<char>('a' + phase);
    append_phasor(answer, {'I', letter}, sc.I[phase], current);
    append_phasor(answer, {'U', letter}, sc.U[phase], voltage);
  }
  for (int sequence = 0; sequence < 3; ++sequence) {
    append_phasor(answer, "I" + std::to_string(sequence), sc.Iseq[sequence], current);
  }
}

void append_dipole(std::string& answer, const Dipole& dipole, bool failed, bool with_bus_values) {
  // A type that nobody knows may be any text.
  const std::string block = xml::to_name(dipole.type()) + std::to_string(dipole.Id);
  const Complex I = failed ? 0 : dipole.I;
  const Complex U = failed ? 0 : dipole.U;
  answer.append("<").append(block).append(">\n");
  append_number(answer, "I", std::abs(I));
  append_number(answer, "phaseI", angle(I));
  append_number(answer, "U", std::abs(U));
  append_number(answer, "phaseU", angle(U));
  if (with_bus_values && dipole.isBus()) {
    for (const auto& [tag, member] : BusValues::names) {
      append_number(answer, tag, dipole.busValues().*member);
    }
  }
  if (!failed) {
    if (dipole.sc) append_fault_values(answer, *dipole.sc);
    answer_format::append_tags(answer, dipole);
  }
  answer.append("</").append(block).append(">\n");
}

}  // namespace

std::string build_response(const Network& network, const Outcome& outcome) {
  std::string message = outcome.error.empty() ? network.errorMessage : outcome.error;
  const bool failed = !message.empty();
  if (!network.warnings.empty()) {
    if (failed) message += " ; ";
    message += texts::join(network.warnings, " ; ");
  }
  std::string answer;
  // Room for the block of a bus, or of a line during a fault. What isn't written costs nothing.
  constexpr std::size_t block = 700;
  answer.reserve(outcome.sections.size() + block * network.networkComponents.size());
  append_line(answer, "status", failed ? "error" : "ok");
  append_line(answer, "message", xml::escape(message));
  if (!failed) {
    if (outcome.sc) append_short_circuit(answer, *outcome.sc);
    answer += outcome.sections;
  }
  for (const Dipole* dipole : network.networkComponents) {
    append_dipole(answer, *dipole, failed, outcome.shows_buses);
  }
  return answer += "end\n";
}
