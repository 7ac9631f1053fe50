#include "der/automation/balanced_load_flow.h"

#include <algorithm>

namespace der::flisr {

BalancedLoadFlow::BalancedLoadFlow(const DistGrid& grid)
    : grid_(grid),
      links_(grid.nodes.size()),
      load_(grid.nodes.size()),
      shunt_(grid.nodes.size()),
      place_(grid.nodes.size()) {
  int devices = 0;
  for (std::size_t k = 0; k < grid.edges.size(); ++k) {
    const GEdge& edge = grid.edges[k];
    Link link{static_cast<int>(k), std::nullopt};
    if (edge.switch_) link.device = devices++;
    links_[edge.a].push_back(link);
    links_[edge.b].push_back(link);
  }
  for (const GLoad& load : grid.loads) load_[load.node] += Complex(load.p_kw, load.q_kvar);
  for (const GShunt& shunt : grid.shunts) shunt_[shunt.node] += shunt.s;
  for (const GUnit& unit : grid.units) units_.push_back({Inverter(unit.der), unit.node});
}

BalancedLoadFlow::Outcome BalancedLoadFlow::solve(const Configuration& closed,
                                                  const std::vector<bool>& connected) {
  if (!follow_edges(closed)) return Outcome::meshed;
  bool may_swing = false;
  for (std::size_t k = 0; k < units_.size(); ++k) {
    units_[k].connected = connected[k] && place_[units_[k].node];
    may_swing |= units_[k].connected && units_[k].inverter.follows_voltage();
  }
  loadflow3ph::Options options;
  start();
  Outcome outcome = iterate(options);
  while (outcome != Outcome::solved && may_swing && slow_down(options)) {
    start();
    outcome = iterate(options);
  }
  return outcome;
}

// Finds the nodes with supply. False when one of them is fed over two ways.
bool BalancedLoadFlow::follow_edges(const Configuration& closed) {
  std::fill(place_.begin(), place_.end(), std::nullopt);
  place_[DistGrid::SRC] = 0;
  supplied_ = {{.node = DistGrid::SRC}};
  for (std::size_t place = 0; place < supplied_.size(); ++place) {
    const auto [node, fed_by] = std::pair(supplied_[place].node, supplied_[place].edge);
    for (const auto& [edge, device] : links_[node]) {
      if (edge == fed_by || (device && !closed[*device])) continue;
      Supplied next = behind(static_cast<int>(place), edge);
      if (place_[next.node]) return false;
      place_[next.node] = static_cast<int>(supplied_.size());
      supplied_.push_back(next);
    }
  }
  return true;
}

BalancedLoadFlow::Supplied BalancedLoadFlow::behind(int place, int number) const {
  const GEdge& edge = grid_.edges[number];
  const Complex z = edge.z / (grid_.kv * grid_.kv * 1000);
  const double ratio = edge.ratio;
  if (supplied_[place].node == edge.a) {
    return {.node = edge.b, .edge = number, .upstream = place, .step = 1 / ratio, .z = z};
  }
  return {.node = edge.a, .edge = number, .upstream = place, .step = ratio, .z = z * ratio * ratio};
}

void BalancedLoadFlow::start() {
  supplied_.front().v = grid_.v_source_pu;
  for (std::size_t k = 1; k < supplied_.size(); ++k) {
    supplied_[k].v = supplied_[supplied_[k].upstream].v * supplied_[k].step;
  }
  for (Unit& unit : units_) unit.s = unit.inverter.at(1.0);
}

BalancedLoadFlow::Outcome BalancedLoadFlow::iterate(const loadflow3ph::Options& options) {
  for (int sweep = 0; sweep < options.max_iter; ++sweep) {
    const double moved = draw_currents(options.relax);
    const double change = update_voltages();
    if (!std::isfinite(change)) return Outcome::diverged;
    if (change < options.tol && moved < 10 * options.tol) return Outcome::solved;
  }
  return Outcome::exhausted;
}

// Moves the inverters towards what their laws ask for at the present voltages and returns the
// largest step, per unit of the rating.
double BalancedLoadFlow::draw_currents(double relax) {
  for (Supplied& at : supplied_) {
    at.i = std::conj(load_[at.node] / at.v) + times(std::conj(shunt_[at.node]), at.v);
  }
  double largest = 0;
  for (Unit& unit : units_) {
    if (!unit.connected) continue;
    Supplied& at = supplied_[*place_[unit.node]];
    const Complex step = relax * (unit.inverter.at(std::abs(at.v)) - unit.s);
    unit.s += step;
    largest = std::max(largest, std::abs(step) / unit.inverter.s_kva());
    at.i -= std::conj(unit.s / at.v);
  }
  for (std::size_t k = supplied_.size() - 1; k > 0; --k) {
    supplied_[supplied_[k].upstream].i += supplied_[k].i * supplied_[k].step;
  }
  return largest;
}

// Returns the largest change, or no finite number when a voltage is none.
double BalancedLoadFlow::update_voltages() {
  double largest = 0;
  double sum = 0;  // shows a NaN, which the largest of several values hides
  for (std::size_t k = 1; k < supplied_.size(); ++k) {
    Supplied& at = supplied_[k];
    const Complex v = supplied_[at.upstream].v * at.step - times(at.z, at.i);
    const double square = std::norm(v - at.v);
    largest = std::max(largest, square);
    sum += square;
    at.v = v;
  }
  return std::isfinite(sum) ? std::sqrt(largest) : sum;
}

}  // namespace der::flisr
