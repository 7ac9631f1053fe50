#include "circuit/returns.h"

#include <algorithm>
#include <limits>
#include <map>
#include <queue>

#include "base/groups.h"
#include "circuit/branch.h"

namespace {

using Connections = std::vector<Connection>;

bool is_source(const Connection& connection) {
  return connection.dipole->isVoltageSource() || connection.dipole->isCurrentSource();
}

/// How far each junction lies from the first transformer of its circuit, in ohms as the first side
/// of that transformer sees them. Sources are no way: -1 for what lies between them.
std::vector<double> distances(int junctions, const Connections& transformers,
                              const Connections& others, const std::vector<int>& starts) {
  struct Way {
    int end;
    double ohms;
    double scale;  ///< from the ohms behind it to those before it
  };
  std::vector<std::vector<Way>> ways(junctions);
  for (const auto& [dipole, in, out] : transformers) {
    // Where a source lies right across a transformer, the return is on its second side.
    constexpr double almost_nothing = std::numeric_limits<double>::min();
    const double scale = std::norm(dipole_ratio(*dipole));
    ways[in].push_back({out, almost_nothing, scale});
    ways[out].push_back({in, 0, 1 / scale});
  }
  for (const Connection& connection : others) {
    if (is_source(connection)) continue;
    const auto& [dipole, in, out] = connection;
    ways[in].push_back({out, std::abs(dipole->Z()), 1});
    ways[out].push_back({in, std::abs(dipole->Z()), 1});
  }

  struct Step {
    double distance;
    int junction;
    double scale;
    bool operator>(const Step& other) const { return distance > other.distance; }
  };
  std::priority_queue<Step, std::vector<Step>, std::greater<>> steps;
  for (const int start : starts) steps.push({0, start, 1});
  std::vector<double> found(junctions, -1);
  while (!steps.empty()) {
    const auto [distance, junction, scale] = steps.top();
    steps.pop();
    if (found[junction] >= 0) continue;
    found[junction] = distance;
    for (const Way& way : ways[junction]) {
      steps.push({distance + scale * way.ohms, way.end, scale * way.scale});
    }
  }
  return found;
}

/// A separate circuit that needs a return.
struct Circuit {
  std::vector<int> source_ends,
      forks;                    ///< junctions: of its sources, and of three or more elements
  std::vector<int> candidates;  ///< the likeliest of them first
  std::optional<int> best;
  int misfits = 0;  ///< transformers that the best one does not suit
};

// Puts the junctions with the greatest weights first, each once, and drops the others.
template <class Weight>
std::vector<int> greatest(std::size_t count, std::vector<int> junctions, const Weight& weight) {
  std::ranges::sort(junctions, [&](int a, int b) {
    return weight[a] != weight[b] ? weight[a] > weight[b] : a < b;
  });
  const auto repeated = std::ranges::unique(junctions);
  junctions.erase(repeated.begin(), repeated.end());
  junctions.resize(std::min(count, junctions.size()));
  return junctions;
}

}  // namespace

std::vector<int> find_returns(int junctions, const Connections& connections,
                              std::optional<int> neutral) {
  Connections transformers, others;
  for (const Connection& connection : connections) {
    (dipole_ratio(*connection.dipole) == 1.0 ? others : transformers).push_back(connection);
  }
  if (transformers.empty()) return {};

  Groups circuit_of(junctions);
  std::vector<int> elements(junctions, 0);
  for (const auto& [dipole, in, out] : connections) {
    circuit_of.join(in, out);
    ++elements[in];
    ++elements[out];
  }
  std::map<int, Circuit> circuits;
  std::vector<int> starts;
  for (const Connection& transformer : transformers) {
    const int number = circuit_of.of(transformer.in);
    if (neutral && number == circuit_of.of(*neutral)) continue;
    if (circuits.try_emplace(number).second) starts.push_back(transformer.in);
  }
  for (const Connection& source : connections) {
    const auto circuit = circuits.find(circuit_of.of(source.in));
    if (!is_source(source) || circuit == circuits.end()) continue;
    for (const int end : {source.in, source.out}) circuit->second.source_ends.push_back(end);
  }
  if (circuits.empty()) return {};
  for (int junction = 0; junction < junctions; ++junction) {
    const auto circuit = circuits.find(circuit_of.of(junction));
    if (circuit != circuits.end() && elements[junction] >= 3) {
      circuit->second.forks.push_back(junction);
    }
  }

  // The load lies farthest behind the transformers, and the return is the end of the sources there,
  // or the junction that they reach through a resistor.
  const std::vector<double> distance = distances(junctions, transformers, others, starts);
  for (auto& [number, circuit] : circuits) {
    circuit.candidates = greatest(8, std::move(circuit.source_ends), distance);
    const std::vector<int> busiest = greatest(4, std::move(circuit.forks), elements);
    circuit.candidates.insert(circuit.candidates.end(), busiest.begin(), busiest.end());
  }

  // The two sides of a transformer meet in the return and nowhere else: without it, nothing but
  // transformers joins them.
  for (std::size_t k = 0; k < 12; ++k) {
    std::vector<char> taken_out(junctions, false);
    for (const auto& [number, circuit] : circuits) {
      if (k < circuit.candidates.size()) taken_out[circuit.candidates[k]] = true;
    }
    Groups joined(junctions);
    for (const auto& [dipole, in, out] : others) {
      if (!taken_out[in] && !taken_out[out]) joined.join(in, out);
    }
    std::vector<int> misfits(junctions, 0);  // by number of the circuit
    for (const auto& [dipole, in, out] : transformers) {
      const bool suits = joined.of(in) != joined.of(out) && !taken_out[in] && !taken_out[out];
      misfits[circuit_of.of(in)] += !suits;
    }
    for (auto& [number, circuit] : circuits) {
      if (k >= circuit.candidates.size()) continue;
      if (circuit.best && misfits[number] >= circuit.misfits) continue;
      circuit.best = circuit.candidates[k];
      circuit.misfits = misfits[number];
    }
  }
  std::vector<int> returns;
  for (const auto& [number, circuit] : circuits) {
    if (circuit.best) returns.push_back(*circuit.best);
  }
  return returns;
}
