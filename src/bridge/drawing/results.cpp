#include "bridge/drawing/results.h"

#include <numbers>

#include "base/error.h"
#include "base/texts.h"
#include "der/feeder/loadflow3ph.h"

namespace {

// Drawn by a load whose phases are alike, kVA.
Complex drawn_power(const der::Load& load, double v_pu, double load_scale) {
  const der::Zip& zip = load.zip_;
  const double follows_voltage = zip.z * v_pu * v_pu + zip.i * v_pu + zip.p;
  return load.total() * follows_voltage * (load.follows_load_factor ? load_scale : 1);
}

// The values of every bus dipole, by its number, and what it draws, MVA.
struct BusState {
  BusValues values;
  Complex consumed;
};

std::vector<BusState> bus_states(const Topology& topology, const DrawnFeeder& drawn,
                                 const der::LoadFlowResult& result, double load_scale) {
  std::vector<BusState> states(topology.net.networkComponents.size());
  for (const Dipole* dipole : topology.bus_dipoles) states[dipole->number].values = *dipole;
  for (std::size_t k = 0; k < drawn.loads.size(); ++k) {
    const Dipole* dipole = drawn.loads[k];
    if (!dipole) continue;
    const double v_pu = result.v_pu[*drawn.buses[*dipole->getBusIndex()]][0];
    BusState& state = states[dipole->number];
    state.consumed += drawn_power(drawn.feeder.loads[k], v_pu, load_scale) / 1000.0;
    // The reactive power of its steps, as the balanced load flow gives it.
    if (dipole->equipment == Equipment::capbank) state.values.Qload = state.consumed.imag();
  }
  const auto generate = [&states](const Dipole& dipole, Complex kva) {
    BusState& state = states[dipole.number];
    state.values.Pgen = kva.real() / 1000;
    state.values.Qgen = kva.imag() / 1000;
    state.consumed -= kva / 1000.0;
  };
  for (std::size_t k = 0; k < drawn.units.size(); ++k) generate(*drawn.units[k], result.S_der[k]);
  generate(*topology.slack_dipole, result.S_source);
  return states;
}

void write_results(const Topology& topology, const DrawnFeeder& drawn,
                   const der::LoadFlowResult& result, double load_scale) {
  std::vector<Complex> potentials(topology.n);
  for (int node = 1; node < topology.n; ++node) {
    const auto bus = drawn.buses[node];
    if (!bus) continue;
    // The feeder has no phase shifts, and one voltage level.
    const double referral = topology.kv[node] / topology.net.Ubase;
    potentials[node] = result.V[*bus][0] * std::polar(referral, topology.shift[node]);
  }
  topology.net.setNodePotentials(potentials);
  std::vector<BusState> states = bus_states(topology, drawn, result, load_scale);
  for (Dipole* dipole : topology.bus_dipoles) {
    auto& [values, consumed] = states[dipole->number];
    const Complex V = std::numbers::sqrt3 * potentials[*dipole->getBusIndex()];
    values.V = std::abs(V) / 1000;
    values.phase = std::arg(V);
    dipole->setBusResults(values);
    // Consumers draw what the load factor leaves of their power.
    const Complex I = consumed == 0.0 ? 0 : std::conj(1e6 * consumed / (std::numbers::sqrt3 * V));
    dipole->I = dipole->kind() == Kind::PQbus ? I : Complex() - I;
  }
}

}  // namespace

der::LoadFlowResult show_load_flow(const Topology& topology, const DrawnFeeder& drawn,
                                   double load_scale) {
  der::LoadFlowResult result = der::loadflow3ph::solve(drawn.feeder, {.load_scale = load_scale});
  if (!result.converged) {
    throw refusal(texts::format("balayage non convergé (%d itérations)", {result.iterations}));
  }
  write_results(topology, drawn, result, load_scale);
  return result;
}
