#include <numbers>

#include "circuit/network.h"

namespace {

constexpr double sqrt3 = std::numbers::sqrt3;

// What the main dipole of a bus gives, so that the node's power comes out; the others give what
// they are given.
BusValues balancing(const Bus& bus, double P, double Q) {
  BusValues values = *bus.main;
  for (const Dipole* dipole : bus.dipoles) {
    P += dipole->Pload;
    Q += dipole->Qload;
    if (dipole == bus.main) continue;
    P -= dipole->Pgen;
    Q -= dipole->Qgen;
  }
  if (bus.main->kind() == Kind::SlackBus) values.Pgen = P;
  if (bus.main->kind() != Kind::PQbus) values.Qgen = Q;
  return values;
}

// Gives a plain line, as most branches are, its current and voltage. False for any other branch.
bool write_line(const Branch& branch, Complex Vin, std::optional<Complex> Vout) {
  const auto [dipole, sense] = branch.chain.front();
  if (branch.chain.size() > 1 || !Vout || dipole->kind() != Kind::Impedance) return false;
  if (!dipole->extra.empty()) return false;  // it may transform
  const Complex Z = dipole->Z();
  const double square = std::norm(Z);
  if (!(square > 0 && std::isfinite(square))) return false;
  dipole->U = sense > 0 ? Vin - *Vout : *Vout - Vin;
  dipole->I = times(dipole->U, std::conj(Z)) / square;
  return true;
}

}  // namespace

void Network::setNodePotentials(std::vector<Complex> potentials) {
  nodePotentials = std::move(potentials);
  for (std::size_t k = 0; k < branches.size(); ++k) {
    if (const std::size_t next = k + Dipole::ahead; next < branches.size()) {
      if (!branches[next].isBus) branches[next].chain.front().dipole->prefetch();
    }
    const Branch& branch = branches[k];
    if (branch.isBus) continue;
    const Complex Vin = nodePotentials[branch.nodeIn];
    const auto Vout =
        branch.nodeOut ? std::optional(nodePotentials[*branch.nodeOut]) : std::nullopt;
    if (!write_line(branch, Vin, Vout)) {
      branch.updateDipoles(branch.equivalent().current(Vin, Vout.value_or(Vin)), Vin, Vout);
    }
    for (const Branch::Link& link : branch.chain) link.dipole->U *= sqrt3;  // line to line
  }
}

void Network::setLoadFlowResults(const std::vector<double>& P, const std::vector<double>& Q,
                                 const std::vector<double>& V, const std::vector<double>& angV) {
  std::vector<Complex> potentials(numNodes);
  for (int node = 0; node < numNodes; ++node) {
    potentials[node] = std::polar(1.0, angV[node]) * (V[node] * Ubase * 1000 / sqrt3);
  }
  setNodePotentials(std::move(potentials));
  for (const Bus& bus : busTable().buses) {
    const int node = bus.node;
    for (Dipole* dipole : bus.dipoles) {
      BusValues values =
          dipole == bus.main ? balancing(bus, P[node] * Sbase, Q[node] * Sbase) : *dipole;
      values.V = V[node] * Ubase;
      values.phase = angV[node];
      dipole->setBusResults(values);
    }
  }
}
