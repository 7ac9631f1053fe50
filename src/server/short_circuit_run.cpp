#include "server/short_circuit_run.h"

#include "shortcircuit/earthing.h"
#include "shortcircuit/short_circuit.h"

namespace {

void write_values(Network& network, const FaultValuesById& elements) {
  for (Dipole* dipole : network.networkComponents) {
    dipole->I = dipole->U = 0;
    const auto found = elements.find(dipole->Id);
    if (found == elements.end()) continue;
    const FaultValues& values = found->second;
    dipole->I = values.I[values.ref];
    dipole->U = values.U[values.ref];
    dipole->sc = std::make_unique<FaultValues>(values);
  }
}

}  // namespace

Outcome run_short_circuit(Network& network, const Request& request) {
  ShortCircuitSolution solution;
  try {
    solution = solve_short_circuit(request, network, network.warnings);
  } catch (const ShortCircuitError& error) {
    return {.error = std::string("court-circuit : ") + error.what()};
  }
  auto& [result, elements] = solution;
  write_values(network, elements);
  std::string sections = earthing::section(earthing::evaluate(network, result, elements));
  return {.sc = std::move(result), .sections = std::move(sections)};
}
