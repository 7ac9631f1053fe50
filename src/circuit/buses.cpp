#include <algorithm>

#include "base/error.h"
#include "base/texts.h"
#include "circuit/network.h"

namespace {

BusKind bus_kind(const Dipole& dipole) {
  switch (dipole.kind()) {
    case Kind::SlackBus:
      return BusKind::Slack;
    case Kind::PVbus:
      return BusKind::PV;
    default:
      return BusKind::PQ;
  }
}

}  // namespace

std::vector<int> BusTable::nodes(std::initializer_list<BusKind> kinds) const {
  std::vector<int> found;
  for (int node = 0; node < static_cast<int>(kind.size()); ++node) {
    if (std::find(kinds.begin(), kinds.end(), kind[node]) != kinds.end()) found.push_back(node);
  }
  return found;
}

const Bus* BusTable::at(int node) const {
  const auto found =
      std::find_if(buses.begin(), buses.end(), [node](const Bus& bus) { return bus.node == node; });
  return found == buses.end() ? nullptr : &*found;
}

std::optional<int> BusTable::slack() const {
  const auto found = std::find(kind.begin(), kind.end(), BusKind::Slack);
  if (found == kind.end()) return std::nullopt;
  return static_cast<int>(found - kind.begin());
}

BusTable Network::busTable() const {
  BusTable table;
  std::vector<int> place(numNodes, -1);
  for (Dipole* dipole : networkComponents) {
    const auto node = dipole->getBusIndex();
    if (!node) continue;
    if (place[*node] < 0) {
      place[*node] = static_cast<int>(table.buses.size());
      table.buses.push_back({.node = *node, .main = dipole});
    }
    Bus& bus = table.buses[place[*node]];
    bus.dipoles.push_back(dipole);
    if (bus_kind(*dipole) > bus_kind(*bus.main)) bus.main = dipole;
  }
  table.kind.assign(numNodes, BusKind::None);
  for (auto* values :
       {&table.Pgen, &table.Qgen, &table.Pload, &table.Qload, &table.V, &table.phase}) {
    values->assign(numNodes, 0.0);
  }
  for (const Bus& bus : table.buses) {
    table.kind[bus.node] = bus_kind(*bus.main);
    table.V[bus.node] = bus.main->V;
    table.phase[bus.node] = bus.main->phase;
    for (const Dipole* dipole : bus.dipoles) {
      table.Pgen[bus.node] += dipole->Pgen;
      table.Qgen[bus.node] += dipole->Qgen;
      table.Pload[bus.node] += dipole->Pload;
      table.Qload[bus.node] += dipole->Qload;
    }
  }
  // A junction of lines without a bus element takes and gives nothing; its voltage is free, where a
  // bus determines it.
  std::vector<char> has_bus(numNodes, false);
  for (const Bus& bus : table.buses) {
    if (!sections.empty()) has_bus[sections[bus.node]] = true;
  }
  for (int node = 1; node < static_cast<int>(sections.size()); ++node) {
    if (table.kind[node] != BusKind::None || !has_bus[sections[node]]) continue;
    table.kind[node] = BusKind::PQ;
    table.V[node] = Ubase;
  }
  return table;
}

void Network::checkSlack() const {
  const auto slacks = busTable().nodes({BusKind::Slack}).size();
  if (slacks != 1) {
    throw refusal(
        texts::format("le load flow nécessite exactement un SlackBus (%d trouvé(s))", {slacks}));
  }
}

void Network::checkLoadFlowNetwork() const {
  checkSlack();
  const bool ideal = std::any_of(branches.begin(), branches.end(), [](const Branch& branch) {
    return branch.equivalent().isIdeal();
  });
  if (ideal) throw refusal("branche d'impédance nulle entre bus : non supportée en load flow");
}

void Network::initNetwork() {
  stampAdmittances();
  for (Dipole* dipole : networkComponents) {
    if (dipole->kind() == Kind::PQbus) dipole->V = Ubase;
  }
}

std::pair<std::vector<double>, std::vector<double>> computeBusPowers(
    const SparseMatrix<Complex>& Y, const std::vector<double>& V, const std::vector<double>& angV) {
  const int n = Y.size();
  std::vector<Complex> voltage(n), current(n);
  for (int node = 1; node < n; ++node) voltage[node] = std::polar(V[node], angV[node]);
  for (int column = 1; column < n; ++column) {
    for (int k = Y.starts[column]; k < Y.starts[column + 1]; ++k) {
      current[Y.rows[k]] += Y.values[k] * voltage[column];
    }
  }
  std::vector<double> P(n), Q(n);
  for (int node = 1; node < n; ++node) {
    const Complex S = voltage[node] * std::conj(current[node]);
    P[node] = S.real();
    Q[node] = S.imag();
  }
  return {P, Q};
}
