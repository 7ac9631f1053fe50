#include <numbers>

#include "loadflow/load_flow.h"

double LoadFlow::voltage(int node) const {
  const std::vector<Complex>& last = solved_ ? equations_.voltage : solution_;
  return no_load(node) * (last.empty() ? 1 : std::abs(last[node]));
}

Complex LoadFlow::balance(int node) const {
  const Supply& supply = supplies_.at(node);
  Complex supplied = supply.loads * network.Sbase;
  for (const Injection* injection : supply.injections) {
    supplied += injection->supplied(voltage(node));
  }
  return equations_.power[node] * network.Sbase - supplied;
}

void LoadFlow::write_results() {
  std::vector<Complex> voltages(network.numNodes);  // V, line to line
  for (int node = 1; node < network.numNodes; ++node) {
    voltages[node] = times(no_load_[node], equations_.voltage[node]) * (network.Ubase * 1000);
  }
  const auto write = [&](Dipole& dipole, int node, BusValues values) {
    const Complex voltage = voltages[node];
    values.V = equations_.kind[node] == BusKind::PQ ? std::sqrt(std::norm(voltage)) / 1000
                                                    : held_voltage(node);
    values.phase = std::arg(voltage);
    dipole.setBusResults(values, voltage);
  };
  for (std::size_t k = 0; k < loads_.size(); ++k) {
    if (k + Dipole::ahead < loads_.size()) loads_[k + Dipole::ahead].dipole->prefetch();
    write(*loads_[k].dipole, loads_[k].node, *loads_[k].dipole);
  }
  for (const Injection& injection : injections_) {
    write(*injection.dipole, injection.node, powers_of(injection));
  }
  for (Complex& voltage : voltages) voltage /= std::numbers::sqrt3;
  network.setNodePotentials(std::move(voltages));
  network.converged = solved_;
  network.iterations = search_.corrections;
  if (network.errorMessage.empty()) network.errorMessage = search_.failure;
}

// Exactly as it is given; 0 for a bus that is cut off.
double LoadFlow::held_voltage(int node) const {
  const Injection* own = leader(node);
  return own ? own->V.value_or(own->dipole->V) : 0;
}

const Injection* LoadFlow::leader(int node) const {
  const auto supply = supplies_.find(node);
  return supply == supplies_.end() ? nullptr : supply->second.leader;
}

BusValues LoadFlow::powers_of(const Injection& injection) const {
  Complex generated = injection.generated;
  Complex consumed = injection.consumed;
  const Complex following = injection.following.at(voltage(injection.node));
  if (injection.dipole->kind() == Kind::PQbus) {
    consumed -= following;
  } else {
    generated += following;
  }
  if (supplies_.at(injection.node).leader == &injection) {
    const Complex free = balance(injection.node);
    generated += injection.V ? Complex(0, free.imag()) : free;
  }
  return {.Pgen = generated.real(),
          .Qgen = generated.imag(),
          .Pload = consumed.real(),
          .Qload = consumed.imag()};
}
