#include "circuit/returns.h"

#include <algorithm>
#include <limits>
#include <map>
#include <queue>
#include <tuple>

#include "base/groups.h"
#include "circuit/branch.h"
#include "circuit/parts.h"

namespace {

using DipoleConnections = std::vector<DipoleConnection>;

bool is_source(const DipoleConnection& connection) {
  return connection.dipole->isVoltageSource() || connection.dipole->isCurrentSource();
}

// The junctions with the most of the first quantity, then of the second, each once and in this
// order.
std::vector<int> greatest(std::size_t count, std::vector<int> junctions,
                          const std::vector<double>& first, const std::vector<double>& second) {
  std::ranges::sort(junctions, std::greater<>(), [&](int junction) {
    return std::tuple(first[junction], second[junction], -junction);
  });
  const auto repeated = std::ranges::unique(junctions);
  junctions.erase(repeated.begin(), repeated.end());
  junctions.resize(std::min(count, junctions.size()));
  return junctions;
}

// How much a transformer changes the voltage, and its impedance: tells transformers apart in the
// same way however they are drawn.
std::pair<double, double> rank(const DipoleConnection& transformer) {
  const double change = std::abs(std::log(std::norm(dipole_ratio(*transformer.dipole))));
  return {change, std::abs(transformer.dipole->Z())};
}

/// Finds the returns by trial. The two sides of a transformer meet in the return of their circuit
/// and nowhere else, so the right junction is one without which nothing but transformers joins
/// them. `find_candidates` lists the few junctions that may be it in each circuit, the likeliest
/// first: where sources meet, or the end of a source that lies farthest behind the transformers, by
/// the ohms on the way there (`distances`). `try_candidates` takes one out of every circuit at a
/// time and counts the transformers whose sides are still joined; the candidate with the fewest is
/// the return.
class ReturnFinder {
 public:
  ReturnFinder(int junctions, const DipoleConnections& connections, std::optional<int> neutral);
  std::vector<int> find();

 private:
  /// A separate circuit with transformers. A circuit is known by its number in `circuit_of_`.
  struct Circuit {
    DipoleConnection transformer;  ///< the one with the highest rank
    std::vector<int> candidates;   ///< junctions, the likeliest first
    std::optional<int> best;
    int misfits = 0;  ///< transformers that the best one does not suit
  };

  void find_candidates();
  std::vector<double> distances() const;
  void try_candidates(std::size_t place);

  const int junctions_;
  DipoleConnections transformers_, others_;
  Groups circuit_of_;
  std::map<int, Circuit> circuits_;
};

ReturnFinder::ReturnFinder(int junctions, const DipoleConnections& connections,
                           std::optional<int> neutral)
    : junctions_(junctions), circuit_of_(junctions) {
  for (const DipoleConnection& connection : connections) {
    circuit_of_.join(connection.in, connection.out);
    const bool is_transformer = dipole_ratio(*connection.dipole) != 1.0;
    (is_transformer ? transformers_ : others_).push_back(connection);
  }
  for (const DipoleConnection& transformer : transformers_) {
    const int number = circuit_of_.of(transformer.in);
    Circuit& circuit = circuits_.try_emplace(number, Circuit{transformer}).first->second;
    if (rank(transformer) > rank(circuit.transformer)) circuit.transformer = transformer;
  }
  if (neutral) circuits_.erase(circuit_of_.of(*neutral));
}

// How far each junction lies from the first transformer of its circuit, in ohms as the first side
// of that transformer sees them. Sources are no way: -1 for what lies between them.
std::vector<double> ReturnFinder::distances() const {
  struct Way {
    int end;
    double ohms;
    double scale;  // from the ohms behind it to those before it
  };
  std::vector<std::vector<Way>> ways(junctions_);
  for (const auto& [dipole, in, out] : transformers_) {
    // Where a source lies right across a transformer, the return is on its second side.
    constexpr double almost_nothing = std::numeric_limits<double>::min();
    const double scale = std::norm(dipole_ratio(*dipole));
    ways[in].push_back({out, almost_nothing, scale});
    ways[out].push_back({in, 0, 1 / scale});
  }
  for (const DipoleConnection& connection : others_) {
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
  for (const auto& [number, circuit] : circuits_) steps.push({0, circuit.transformer.in, 1});
  std::vector<double> found(junctions_, -1);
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

// Three sources or more have only their return in common. With fewer, the load lies farthest behind
// the transformers, and the return is the end of the sources there. Or they reach the return
// through a resistor; then many elements meet in it.
void ReturnFinder::find_candidates() {
  std::map<int, std::vector<int>> stars, source_ends, forks;  // by circuit
  std::vector<double> elements(junctions_, 0);
  std::vector<int> sources(junctions_, 0);
  for (const DipoleConnections* connections : {&transformers_, &others_}) {
    for (const DipoleConnection& connection : *connections) {
      for (const int end : {connection.in, connection.out}) {
        if (is_source(connection)) {
          source_ends[circuit_of_.of(end)].push_back(end);
          if (++sources[end] == 3) stars[circuit_of_.of(end)].push_back(end);
        }
        if (++elements[end] == 3) forks[circuit_of_.of(end)].push_back(end);
      }
    }
  }
  const std::vector<double> distance = distances();
  for (auto& [number, circuit] : circuits_) {
    const auto add = [&circuit](const std::vector<int>& junctions) {
      circuit.candidates.insert(circuit.candidates.end(), junctions.begin(), junctions.end());
    };
    add(greatest(4, std::move(stars[number]), distance, elements));
    add(greatest(8, std::move(source_ends[number]), distance, elements));
    add(greatest(4, std::move(forks[number]), elements, distance));
  }
}

// The two sides of a transformer meet in the return and nowhere else: without it, nothing but
// transformers joins them.
void ReturnFinder::try_candidates(std::size_t place) {
  std::vector<char> taken_out(junctions_, false);
  for (const auto& [number, circuit] : circuits_) {
    if (place < circuit.candidates.size()) taken_out[circuit.candidates[place]] = true;
  }
  Groups joined(junctions_);
  for (const auto& [dipole, in, out] : others_) {
    if (!taken_out[in] && !taken_out[out]) joined.join(in, out);
  }
  std::map<int, int> misfits;  // by circuit
  for (const auto& [dipole, in, out] : transformers_) {
    const bool suits = joined.of(in) != joined.of(out) && !taken_out[in] && !taken_out[out];
    misfits[circuit_of_.of(in)] += !suits;
  }
  for (auto& [number, circuit] : circuits_) {
    if (place >= circuit.candidates.size()) continue;
    if (circuit.best && misfits[number] >= circuit.misfits) continue;
    circuit.best = circuit.candidates[place];
    circuit.misfits = misfits[number];
  }
}

std::vector<int> ReturnFinder::find() {
  if (circuits_.empty()) return {};
  find_candidates();
  std::size_t most = 0;
  for (const auto& [number, circuit] : circuits_) most = std::max(most, circuit.candidates.size());
  for (std::size_t place = 0; place < most; ++place) try_candidates(place);
  std::vector<int> returns;
  for (const auto& [number, circuit] : circuits_) {
    if (circuit.best) returns.push_back(*circuit.best);
  }
  return returns;
}

}  // namespace

std::vector<int> find_returns(int junctions, const DipoleConnections& connections,
                              std::optional<int> neutral) {
  return ReturnFinder(junctions, connections, neutral).find();
}

std::vector<const Dipole*> sources_without_return(const Network& network) {
  if (std::ranges::none_of(network.networkComponents, &Dipole::isCurrentSource)) return {};
  struct Part {
    Complex balance;      // of the currents that its sources bring, A
    double largest = 0;   // of them, A
    bool closes = false;  // whatever the balance
  };
  const auto conducts = [](const Dipole& dipole) {
    return !dipole.isCurrentSource() && !is_inf(dipole.Z());
  };
  const auto is_transformer = [](const Dipole& dipole) { return dipole_ratio(dipole) != 1.0; };
  Groups groups = parts(network, conducts);
  Groups wires = parts(
      network, [&](const Dipole& dipole) { return conducts(dipole) && !is_transformer(dipole); });
  std::vector<Part> found(2 * network.networkComponents.size());  // by number of the group
  const auto part_at = [&](const Port& port) -> Part& { return found[groups.of(place(port))]; };
  std::vector<const Dipole*> sources;
  bool reaches_ground = false;
  for (const Dipole* dipole : network.networkComponents) {
    if (is_transformer(*dipole)) {
      part_at(dipole->portIn).closes = part_at(dipole->portOut).closes = true;
      // What flows from one side to the other outside the transformer leaves it for its ground.
      reaches_ground |=
          conducts(*dipole) && wires.of(place(dipole->portIn)) == wires.of(place(dipole->portOut));
    }
    if (!dipole->isCurrentSource()) continue;
    sources.push_back(dipole);
    for (const auto& [port, J] : {std::pair(&dipole->portIn, Complex() - dipole->Jphasor()),
                                  std::pair(&dipole->portOut, dipole->Jphasor())}) {
      Part& part = part_at(*port);
      part.balance += J;
      part.largest = std::max(part.largest, std::abs(J));
    }
  }
  if (reaches_ground) {
    for (const int ground : network.grounds) part_at(*network.nodes[ground]).closes = true;
  }
  const auto is_balanced = [&](const Port& port) {
    const Part& part = part_at(port);
    return part.closes || std::abs(part.balance) <= 1e-9 * part.largest;
  };
  std::erase_if(sources, [&](const Dipole* source) {
    return is_balanced(source->portIn) && is_balanced(source->portOut);
  });
  return sources;
}
