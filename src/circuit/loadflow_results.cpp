#include <numbers>

#include "circuit/network.h"

namespace {

constexpr double mega = 1e6;

// Power that a dipole draws (load) or supplies net of its own load (generator), VA.
Complex own_power(const Dipole& dipole) {
  const Complex load(dipole.Pload, dipole.Qload);
  if (dipole.kind() == Kind::PQbus) return mega * load;
  return mega * (Complex(dipole.Pgen, dipole.Qgen) - load);
}

// The node's free powers go to the main dipole; the others keep theirs.
void share_powers(const Bus& bus, double P, double Q) {
  double other_Pgen = 0, other_Qgen = 0, Pload = 0, Qload = 0;
  for (const Dipole* dipole : bus.dipoles) {
    Pload += dipole->Pload;
    Qload += dipole->Qload;
    if (dipole == bus.main) continue;
    other_Pgen += dipole->Pgen;
    other_Qgen += dipole->Qgen;
  }
  if (bus.main->kind() == Kind::SlackBus) bus.main->Pgen = P + Pload - other_Pgen;
  if (bus.main->kind() != Kind::PQbus) bus.main->Qgen = Q + Qload - other_Qgen;
}

}  // namespace

void Network::setLoadFlowResults(const std::vector<double>& P, const std::vector<double>& Q,
                                 const std::vector<double>& V, const std::vector<double>& angV) {
  constexpr double sqrt3 = std::numbers::sqrt3;
  const BusTable table = busTable();
  nodePotentials.resize(numNodes);
  for (int node = 0; node < numNodes; ++node) {
    nodePotentials[node] = std::polar(1.0, angV[node]) * (V[node] * Ubase * 1000 / sqrt3);
  }
  for (Branch& branch : branches) {
    const Complex Vin = nodePotentials[branch.nodeIn];
    const auto Vout =
        branch.nodeOut ? std::optional(nodePotentials[*branch.nodeOut]) : std::nullopt;
    branch.I = branch.equivalent().current(Vin, Vout.value_or(Vin));
    branch.updateDipoles(Vin, Vout);
    for (const Branch::Link& link : branch.chain) link.dipole->U *= sqrt3;  // line to line
  }
  for (const Bus& bus : table.buses) {
    const int node = bus.node;
    share_powers(bus, P[node] * Sbase, Q[node] * Sbase);
    const Complex line_to_line = nodePotentials[node] * sqrt3;
    for (Dipole* dipole : bus.dipoles) {
      dipole->V = V[node] * Ubase;
      dipole->phase = angV[node];
      dipole->U = line_to_line;
      dipole->I = line_to_line != 0.0 ? std::conj(own_power(*dipole) / (sqrt3 * line_to_line)) : 0;
    }
  }
}
