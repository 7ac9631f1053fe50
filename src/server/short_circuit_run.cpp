#include "server/short_circuit_run.h"

#include "base/error.h"
#include "protection/insulation.h"
#include "protection/protection.h"
#include "shortcircuit/earthing.h"
#include "shortcircuit/short_circuit.h"

namespace {

void write_values(Network& network, const ElementValues& elements) {
  for (Dipole* dipole : network.networkComponents) {
    const FaultValues& values = elements[dipole->number];
    dipole->I = values.I[values.ref];
    dipole->U = values.U[values.ref];
    dipole->sc = std::make_unique<FaultValues>(values);
  }
}

void append(std::vector<std::string>& warnings, const std::vector<std::string>& more) {
  warnings.insert(warnings.end(), more.begin(), more.end());
}

// A network without protective devices has no such section, and one without arresters no other.
std::string protection_section(Network& network, const Request& request,
                               const ShortCircuitSolution& fault) {
  const double margin = request.header_number("sel-margin").value_or(0.3);  // s
  const auto protection = protection::evaluate(network, fault.result, fault.elements, margin);
  if (!protection) return {};
  protection::write_tags(*protection);
  append(network.warnings, protection->warnings);
  return protection::section(*protection, fault.result.Ik);
}

std::string insulation_section(Network& network, const ShortCircuitResult& fault) {
  const auto insulation = insulation::evaluate(network, fault);
  if (!insulation) return {};
  append(network.warnings, insulation->warnings);
  return insulation::section(*insulation);
}

}  // namespace

Outcome run_short_circuit(Network& network, const Request& request) {
  ShortCircuitSolution solution;
  try {
    solution = solve_short_circuit(request, network);
  } catch (const ShortCircuitError& error) {
    throw refusal(std::string("court-circuit : ") + error.what());
  }
  auto& [result, elements] = solution;
  write_values(network, elements);
  std::string sections = protection_section(network, request, solution);
  sections += earthing::section(earthing::evaluate(network, result, elements));
  sections += insulation_section(network, result);
  return {.sc = std::move(result), .sections = std::move(sections)};
}
