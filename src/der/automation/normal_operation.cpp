#include "der/automation/normal_operation.h"

#include <algorithm>

namespace der::flisr {
namespace {

using Supplied = BalancedLoadFlow::Supplied;

/// Divides each feeder into parts, so that a step touches few of them.
class Division {
 public:
  Division(const NormalOperation& normal, const Zones& zones, Checks& checks,
           const std::vector<Supplied>& tree)
      : normal_(normal),
        checks_(checks),
        tree_(tree),
        none_(zones.none()),
        size_(tree.size(), 1),
        is_smooth_(tree.size(), true) {
    measure(zones.grid);
  }

  Parts run();

 private:
  void measure(const DistGrid& grid);
  std::optional<Part> part_behind(std::size_t place);
  std::optional<Equivalent> equivalent(Outlet outlet);
  double last_kept(Outlet outlet, double end);
  bool keeps_limits(const Outlet& outlet);

  const NormalOperation& normal_;
  Checks& checks_;
  const std::vector<Supplied>& tree_;
  const ZoneSet none_;
  // For each node of the tree and all that it feeds:
  std::vector<int> size_;
  std::vector<bool> is_smooth_;  // no inverter has a law with corners
};

void Division::measure(const DistGrid& grid) {
  std::vector<bool> has_corners(grid.nodes.size());
  for (const GUnit& unit : grid.units) {
    if (Inverter(unit.der).follows_voltage()) has_corners[unit.node] = true;
  }
  for (std::size_t k = tree_.size() - 1; k > 0; --k) {
    const int upstream = tree_[k].upstream;
    size_[upstream] += size_[k];
    if (has_corners[tree_[k].node]) is_smooth_[k] = false;
    if (!is_smooth_[k]) is_smooth_[upstream] = false;
  }
}

Parts Division::run() {
  constexpr int smallest = 10;  // nodes; fewer are solved as fast
  constexpr int per_feeder = 4;
  Parts parts{.of_node = std::vector<std::optional<int>>(normal_.voltages.size())};
  std::vector<int> feeder_size = size_;
  for (std::size_t k = 2; k < tree_.size(); ++k) {  // behind the source
    const int upstream = tree_[k].upstream;
    if (upstream > 1) feeder_size[k] = feeder_size[upstream];
    std::optional<int>& part = parts.of_node[tree_[k].node];
    part = parts.of_node[tree_[upstream].node];
    if (part || !is_smooth_[k] || size_[k] < smallest || per_feeder * size_[k] > feeder_size[k]) {
      continue;
    }
    if (auto found = part_behind(k)) {
      part = static_cast<int>(parts.all.size());
      parts.all.push_back(std::move(*found));
    }
  }
  return parts;
}

std::optional<Part> Division::part_behind(std::size_t place) {
  const Supplied& head = tree_[place];
  const Supplied& upstream = tree_[head.upstream];
  const Outlet outlet{upstream.node, std::abs(upstream.v), *head.edge};
  const std::optional<Equivalent> equivalent = this->equivalent(outlet);
  if (!equivalent) return std::nullopt;
  constexpr double reach = Equivalent::reach * Equivalent::spacing;
  return Part{.edge = *head.edge,
              .head = head.node,
              .equivalent = *equivalent,
              .lowest = last_kept(outlet, outlet.v - reach),
              .highest = last_kept(outlet, outlet.v + reach)};
}

std::optional<Equivalent> Division::equivalent(Outlet outlet) {
  const double middle = outlet.v;
  Equivalent::Powers powers;
  for (std::size_t k = 0; k < powers.size(); ++k) {
    outlet.v = middle + (static_cast<double>(k) - Equivalent::reach) * Equivalent::spacing;
    if (!checks_.check(outlet, normal_.closed, none_).msg.empty()) return std::nullopt;
    powers[k] = outlet.v * std::conj(checks_.load_flow().supplied().front().i);
  }
  return Equivalent(middle, powers);
}

// The voltage on the way to `end` up to which the part keeps its limits.
double Division::last_kept(Outlet outlet, double end) {
  double kept = outlet.v;
  double lost = end;
  outlet.v = end;
  if (keeps_limits(outlet)) return end;
  while (std::abs(lost - kept) > 1e-7) {
    outlet.v = (kept + lost) / 2;
    (keeps_limits(outlet) ? kept : lost) = outlet.v;
  }
  return kept;
}

bool Division::keeps_limits(const Outlet& outlet) {
  const Check check = checks_.check(outlet, normal_.closed, none_);
  return check.msg.empty() && std::ranges::all_of(check.excess, [&](const Check::Excess& excess) {
           return is_as_before(excess, normal_.check);
         });
}

}  // namespace

NormalOperation::NormalOperation(const Zones& zones, Checks& checks)
    : closed(zones.normal_closed()),
      supplied(zones.energized(closed)),
      check(checks.check_config(closed, zones.none())),
      voltages(zones.grid.nodes.size()),
      feeders(zones.grid.nodes.size()),
      parts{.of_node = std::vector<std::optional<int>>(zones.grid.nodes.size())} {
  if (!check.msg.empty()) return;
  checks.keep_pace();
  const std::vector<Supplied> tree = checks.load_flow().supplied();
  for (std::size_t k = 0; k < tree.size(); ++k) {
    const Supplied& at = tree[k];
    voltages[at.node] = at.v;
    if (k > 1) feeders[at.node] = at.upstream == 1 ? at.edge : feeders[tree[at.upstream].node];
  }
  parts = Division(*this, zones, checks, tree).run();
}

}  // namespace der::flisr
