#include "der/opf/ampacities.h"

#include <algorithm>
#include <cmath>

namespace der::opf {
namespace {

/// By how much units could raise and lower what they supply, MW or Mvar.
struct Room {
  double up = 0;
  double down = 0;

  void add(const Room& other) {
    up += other.up;
    down += other.down;
  }
  /// The least that may be left of a flow towards them.
  double least(double flow) const { return std::max({0.0, flow - up, -flow - down}); }
};

}  // namespace

// What a line may carry at this voltage, MVA.
double Ampacities::most(const Branch& branch, double v2) const {
  return std::sqrt(3 * v2) * branch.ampacity / 1000;
}

// What would flow in each branch if all units behind it did what they can against it.
std::vector<Series> Ampacities::least_powers(const Series& x) const {
  const milp::Model& model = programme_.model;
  const auto steps = static_cast<std::size_t>(programme_.steps.count);
  const std::vector<Room> none(programme_.tree.names.size());
  std::vector<std::vector<Room>> p(steps, none);
  std::vector<std::vector<Room>> q(steps, none);
  const auto room = [&](int column) {
    return Room{.up = model.ub[column] - x[column], .down = x[column] - model.lb[column]};
  };
  for (const auto& [bus, unit] : programme_.supplies()) {
    for (std::size_t step = 0; step < steps; ++step) {
      p[step][bus].add(room(unit->p[step]));
      if (!unit->q.empty()) q[step][bus].add(room(unit->q[step]));
    }
  }
  for (const auto& [bus, unused] : programme_.surpluses) {
    for (std::size_t step = 0; step < steps; ++step) {
      const Room left = room(unused[step]);
      p[step][bus].add({.up = left.down, .down = left.up});
    }
  }
  std::vector<Series> least(programme_.branches.size(), Series(steps));
  for (std::size_t k = programme_.branches.size(); k-- > 0;) {
    const Branch& branch = programme_.branches[k];
    for (std::size_t step = 0; step < steps; ++step) {
      least[k][step] = std::hypot(p[step][branch.j].least(x[programme_.P[k][step]]),
                                  q[step][branch.j].least(x[programme_.Q[k][step]]));
      p[step][branch.i].add(p[step][branch.j]);
      q[step][branch.i].add(q[step][branch.j]);
    }
  }
  return least;
}

bool Ampacities::limit_overloaded(const Series& x, const Voltages& v) {
  constexpr double precision = 2e-3;
  const std::vector<Series> least = least_powers(x);
  const std::size_t before = limited_.size();
  for (std::size_t k = 0; k < programme_.branches.size(); ++k) {
    const Branch& branch = programme_.branches[k];
    if (std::ranges::find(limited_, k, &Limited::branch) != limited_.end()) continue;
    for (int step = 0; step < programme_.steps.count; ++step) {
      const double power = std::hypot(x[programme_.P[k][step]], x[programme_.Q[k][step]]);
      const double reachable = std::max(most(branch, v[branch.i][step]), least[k][step]);
      if (power <= (1 + precision) * reachable) continue;
      limited_.push_back({k, least[k]});
      break;
    }
  }
  return limited_.size() > before;
}

void Ampacities::add_to(milp::Model& model, const Voltages& v) const {
  constexpr double price = 2e4;     // F for each kVA and hour
  constexpr double inside = 0.997;  // the tangents of L may lie a little below it
  for (const auto& [k, least] : limited_) {
    const Branch& branch = programme_.branches[k];
    Series squares, slopes;
    for (int step = 0; step < programme_.steps.count; ++step) {
      const double power = std::max(inside * most(branch, v[branch.i][step]), least[step]);
      squares.push_back(power * power / programme_.square);
      slopes.push_back(-2 * power / programme_.square);
    }
    const Indices excess = model.var("excess_" + std::to_string(k), programme_.steps.count,
                                     {.cost = price * programme_.steps.per_mw()});
    model.add({{programme_.L[k]}, {excess, slopes}}, {.hi = squares});
  }
}

}  // namespace der::opf
