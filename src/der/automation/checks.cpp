#include "der/automation/checks.h"

#include <algorithm>

namespace der::flisr {
namespace {

const char* failure(BalancedLoadFlow::Outcome outcome) {
  switch (outcome) {
    case BalancedLoadFlow::Outcome::meshed:
      return "boucle fermée (réseau maillé) : configuration refusée";
    case BalancedLoadFlow::Outcome::exhausted:
      return "load flow non convergé";
    case BalancedLoadFlow::Outcome::diverged:
      return "divergence du balayage (tensions non finies) : réseau trop chargé ?";
    case BalancedLoadFlow::Outcome::solved:
      break;
  }
  return "";
}

}  // namespace

double Check::excess_at(int limit) const {
  const auto found = std::lower_bound(excess.begin(), excess.end(), limit,
                                      [](const Excess& e, int number) { return e.limit < number; });
  return found != excess.end() && found->limit == limit ? found->by : 0;
}

Checks::Checks(const DistGrid& grid, const Zones& zones, const Limits& limits)
    : grid_(grid), zones_(zones), limits_(limits), load_flow_(grid) {}

const Check& Checks::check_config(const Configuration& closed, const ZoneSet& generating) {
  const ZoneSet energized = zones_.energized(closed);
  std::vector<bool> key;
  for (std::size_t k = 0; k < closed.size(); ++k) {
    key.push_back(closed[k] && energized[zones_.devices[k].a]);
  }
  const std::vector<bool> units = connected(energized, generating);
  key.insert(key.end(), units.begin(), units.end());
  const auto [known, is_new] = known_.try_emplace(std::move(key));
  if (is_new) {
    known->second.msg = failure(load_flow_.solve(closed, units));
    if (known->second.msg.empty()) measure(known->second);
  }
  return known->second;
}

std::vector<Complex> Checks::voltages(const Configuration& closed, const ZoneSet& generating) {
  std::vector<Complex> v(grid_.nodes.size());
  const auto outcome = load_flow_.solve(closed, connected(zones_.energized(closed), generating));
  if (outcome != BalancedLoadFlow::Outcome::solved) return v;
  for (const auto& at : load_flow_.supplied()) v[at.node] = at.v;
  return v;
}

std::vector<bool> Checks::connected(const ZoneSet& energized, const ZoneSet& generating) const {
  std::vector<bool> units;
  for (const GUnit& unit : grid_.units) {
    const int zone = zones_.of_node[unit.node];
    units.push_back(energized[zone] && generating[zone]);
  }
  return units;
}

// Each node has two limits and each edge one, numbered in this order.
void Checks::measure(Check& check) const {
  const auto hold = [&](std::size_t limit, double by) {
    if (by > 1e-9) check.excess.push_back({static_cast<int>(limit), by});
  };
  const auto& supplied = load_flow_.supplied();
  for (std::size_t k = 1; k < supplied.size(); ++k) {
    const auto& at = supplied[k];
    const double v = std::abs(at.v);
    check.v_min = k == 1 ? v : std::min(check.v_min, v);
    check.v_max = k == 1 ? v : std::max(check.v_max, v);
    hold(2 * at.node, limits_.vmin - v);
    hold(2 * at.node + 1, v - limits_.vmax);
    const double loading = 100 * load_flow_.ampere(at.i) / grid_.edges[*at.edge].ampacity;
    check.loading = std::max(check.loading, loading);
    hold(2 * grid_.nodes.size() + *at.edge, (loading - limits_.loading_max) / 100);
  }
  std::sort(check.excess.begin(), check.excess.end(),
            [](const Check::Excess& a, const Check::Excess& b) { return a.limit < b.limit; });
}

}  // namespace der::flisr
