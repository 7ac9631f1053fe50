#include "der/opf/ampacities.h"

#include <algorithm>
#include <cmath>

namespace der::opf {
namespace {

/// What units supply, and by how much they could raise and lower it, MW or Mvar.
struct Room {
  double now = 0;
  double up = 0;
  double down = 0;

  void add(const Room& other) {
    now += other.now;
    up += other.up;
    down += other.down;
  }
  /// The least that may be left of a flow towards them.
  double least(double flow) const { return std::max({0.0, flow - up, -flow - down}); }
};

// What a line may carry at this squared voltage, MVA.
double most_at(const Branch& branch, double v2) {
  return std::sqrt(3 * v2) * branch.ampacity / 1000;
}

}  // namespace

// What a limited line may carry, MVA at each step.
Series Ampacities::most(const Limited& line, const Voltages& v) const {
  constexpr double inside = 0.997;  // what a schedule knows of currents may lie a little below them
  const Branch& branch = programme_.branches[line.branch];
  Series most;
  for (std::size_t step = 0; step < line.flow.least.size(); ++step) {
    most.push_back(std::max(inside * most_at(branch, v[branch.i][step]), line.flow.least[step]));
  }
  return most;
}

std::vector<Ampacities::Flow> Ampacities::flows(const Series& x) const {
  const milp::Model& model = programme_.model;
  const auto steps = static_cast<std::size_t>(programme_.steps.count);
  const std::vector<Room> none(programme_.tree.names.size());
  std::vector<std::vector<Room>> p(steps, none);
  std::vector<std::vector<Room>> q(steps, none);
  const auto room = [&](int column) {
    return Room{
        .now = x[column], .up = model.ub[column] - x[column], .down = x[column] - model.lb[column]};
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
      p[step][bus].add({.now = -left.now, .up = left.down, .down = left.up});
    }
  }
  std::vector<Flow> flows(programme_.branches.size());
  for (std::size_t k = flows.size(); k-- > 0;) {
    const Branch& branch = programme_.branches[k];
    for (std::size_t step = 0; step < steps; ++step) {
      const double P = x[programme_.P[k][step]];
      const double Q = x[programme_.Q[k][step]];
      const Room& active = p[step][branch.j];
      flows[k].least.push_back(std::hypot(active.least(P), q[step][branch.j].least(Q)));
      flows[k].drawn.push_back(P + active.now);
      flows[k].reactive.push_back(Q);
      p[step][branch.i].add(active);
      q[step][branch.i].add(q[step][branch.j]);
    }
  }
  return flows;
}

bool Ampacities::limit_overloaded(const Series& x, const Voltages& v, const Voltages& before) {
  constexpr double precision = 1 + 2e-3;
  const std::vector<Flow> flows = this->flows(x);
  bool is_new = false;
  for (std::size_t k = 0; k < programme_.branches.size(); ++k) {
    const Branch& branch = programme_.branches[k];
    const auto limited = std::ranges::find(limited_, k, &Limited::branch);
    const bool is_limited = limited != limited_.end();
    const Series& least = is_limited ? limited->flow.least : flows[k].least;
    for (int step = 0; step < programme_.steps.count; ++step) {
      const double power = std::hypot(x[programme_.P[k][step]], x[programme_.Q[k][step]]);
      const auto most = [&](const Voltages& at) {
        return precision * std::max(most_at(branch, at[branch.i][step]), least[step]);
      };
      if (power <= most(v) || (is_limited && power > most(before))) continue;
      if (!is_limited) limited_.push_back({k, flows[k]});
      is_new = true;
      break;
    }
  }
  return is_new;
}

void Ampacities::follow(const Series& x) {
  if (limited_.empty()) return;
  std::vector<Flow> flows = this->flows(x);
  for (auto& [branch, flow] : limited_) {
    flow.drawn = std::move(flows[branch].drawn);
    flow.reactive = std::move(flows[branch].reactive);
  }
}

void Ampacities::add_to(milp::Model& model, const Voltages& v) const {
  constexpr double price = 2e4;  // F for each kVA and hour
  for (const Limited& line : limited_) {
    Series squares, slopes;
    for (const double power : most(line, v)) {
      squares.push_back(power * power / programme_.square);
      slopes.push_back(-2 * power / programme_.square);
    }
    const Indices excess =
        model.var("excess_" + std::to_string(line.branch), programme_.steps.count,
                  {.cost = price * programme_.steps.per_mw()});
    model.add({{programme_.L[line.branch]}, {excess, slopes}}, {.hi = squares});
  }
}

std::vector<Ampacities::Active> Ampacities::active_limits(const Voltages& v) const {
  std::vector<Active> limits;
  for (const Limited& line : limited_) {
    Active& limit = limits.emplace_back(line.branch, line.flow.drawn, most(line, v));
    for (std::size_t step = 0; step < limit.most.size(); ++step) {
      const double left = std::pow(limit.most[step], 2) - std::pow(line.flow.reactive[step], 2);
      limit.most[step] = std::sqrt(std::max(0.0, left));
    }
  }
  return limits;
}

}  // namespace der::opf
