#include <algorithm>
#include <cmath>
#include <optional>

#include "base/deadline.h"
#include "der/dispatch/programme.h"
#include "der/milp/solver.h"

namespace der::dispatch {
namespace {

using milp::Indices;

/// Below this, powers are what the solver's rounding leaves, kW.
constexpr double no_power = 1e-6;

/// Two powers of which a step may have one.
struct Opposites {
  std::string name;  ///< of the columns that choose: 1 lets power in, 0 lets it out
  Indices in, out;
  double efficiency;  ///< share of what comes in that can go out again
};

std::vector<Opposites> opposites_of(const Programme& m) {
  std::vector<Opposites> result;
  if (m.problem.binary_storage) {
    for (const Storage& storage : m.problem.storages) {
      result.push_back({"z_" + storage.name, m.block("pc_" + storage.name),
                        m.block("pd_" + storage.name), storage.eta_ch * storage.eta_dis});
    }
  }
  if (m.problem.grid && m.problem.grid->p_export_max > 0) {
    result.push_back({"grid_dir", m.block("grid_import"), m.block("grid_export"), 1});
  }
  return result;
}

/// Takes off what is bought and sold again in the same step, where that doesn't pay.
void settle_trades(const Programme& m, milp::Solution& solution) {
  if (!m.problem.grid) return;
  const Indices bought = m.block("grid_import");
  const Indices sold = m.block("grid_export");
  for (int t = 0; t < m.T; ++t) {
    if (m.problem.grid->price_export[t] > purchase_price(m.problem, t)) continue;
    double& in = solution.x[bought[t]];
    double& out = solution.x[sold[t]];
    const double both = std::max(0.0, std::min(in, out));
    in -= both;
    out -= both;
    solution.objective -= both * (m.model.cost[bought[t]] + m.model.cost[sold[t]]);
  }
}

/// The weaker power of each step that has both directions.
Indices weaker_powers(const std::vector<Opposites>& opposites, const Series& x) {
  Indices result;
  for (const auto& [name, in, out, efficiency] : opposites) {
    for (std::size_t t = 0; t < in.size(); ++t) {
      if (std::min(x[in[t]], x[out[t]]) <= no_power) continue;
      result.push_back(x[in[t]] * efficiency > x[out[t]] ? out[t] : in[t]);
    }
  }
  return result;
}

/// A plan near the point, in which every step has one direction: with the sets committed as they
/// are, weaker powers are taken away until there are none. Absent when that leads nowhere.
std::optional<Series> one_way_plan(const Programme& m, const std::vector<Opposites>& opposites,
                                   Series x, const Deadline& end) {
  milp::Model model = m.model;
  for (int k = 0; k < model.columns(); ++k) {
    if (model.is_integer[k]) model.lb[k] = model.ub[k] = std::round(x[k]);
    model.is_integer[k] = false;
  }
  milp::Solver solver(model);
  constexpr int most_rounds = 20;
  for (int round = 0; round < most_rounds; ++round) {
    const Indices weaker = weaker_powers(opposites, x);
    if (weaker.empty()) return x;
    model.add({{weaker}}, {.hi = 0.0});
    try {
      milp::Solution solution = solver.solve({.time_limit = end.seconds()});
      settle_trades(m, solution);
      x = std::move(solution.x);
    } catch (const milp::InfeasibleError&) {
      break;
    }
  }
  return std::nullopt;
}

/// Columns that choose the direction of each step, with their values in the plan that the search
/// starts from.
void add_directions(Programme& m, const std::vector<Opposites>& opposites,
                    std::optional<Series>& start) {
  for (const auto& [name, in, out, efficiency] : opposites) {
    const Indices z = m.block(name, {.binary = true});
    const double in_max = m.model.ub[in[0]];
    const double out_max = m.model.ub[out[0]];
    m.model.add({{in}, {z, -in_max}}, {.hi = 0.0});
    m.model.add({{out}, {z, out_max}}, {.hi = out_max});
    for (int t = 0; start && t < m.T; ++t) start->push_back((*start)[in[t]] > (*start)[out[t]]);
  }
}

}  // namespace

// Hardly ever does it pay to charge and discharge at once, and the columns that forbid it take
// nearly all of the solver's time: they only come in where a solution without them needs them.
milp::Solution least_cost(Programme& m, const DispatchOptions& options) {
  const std::vector<Opposites> opposites = opposites_of(m);
  const Deadline end(std::min(options.time_limit, CalculationDeadline::current().seconds()));
  const bool commits = m.model.integers() > 0;
  const Deadline first_end(commits && !opposites.empty() ? end.seconds() / 2 : end.seconds());
  std::optional<Series> start;
  try {
    milp::Solution first =
        m.model.solve({.time_limit = first_end.seconds(), .mip_rel_gap = options.gap});
    settle_trades(m, first);
    const bool one_way = weaker_powers(opposites, first.x).empty();
    if (one_way && (first.optimal() || opposites.empty())) return first;
    start = one_way ? std::move(first.x) : one_way_plan(m, opposites, std::move(first.x), end);
  } catch (const milp::InfeasibleError&) {
    if (!commits || !first_end.passed()) throw;
  }
  add_directions(m, opposites, start);
  milp::Solution solution = m.model.solve({.time_limit = end.seconds(),
                                           .mip_rel_gap = options.gap,
                                           .start = start ? &*start : nullptr});
  settle_trades(m, solution);
  return solution;
}

}  // namespace der::dispatch
