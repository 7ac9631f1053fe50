#include "der/opf/unkept_voltage.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/texts.h"
#include "der/milp/solver.h"
#include "der/opf/loss_charges.h"

namespace der::opf {
namespace {

using milp::Indices;
using milp::Model;

std::string in_words(const Programme& programme, const char* how, int bus, int step, double v2) {
  return texts::format(
      "tension trop %s au noeud %s, pas %d : %s pu",
      {how, programme.tree.names[bus], step, numbers::fixed(std::sqrt(v2) / programme.kv, 3)});
}

}  // namespace

std::string highest_voltage(const Programme& programme, const Voltages& v, int step) {
  const auto highest =
      std::ranges::max_element(v, {}, [&](const Series& own) { return own[step]; });
  return in_words(programme, "haute", static_cast<int>(highest - v.begin()), step,
                  (*highest)[step]);
}

std::string unkept_voltage(const Programme& programme, const Voltages& v, const Laterals& laterals,
                           Model model, Cuts& cuts, milp::Budget budget) {
  // Only what is beyond the limits costs, the most of each step; and currents in the lines as much
  // as they could save by lowering voltages.
  std::ranges::fill(model.cost, 0);
  model.constant = 0;
  const Indices below = model.var("below", programme.steps.count, {.cost = 1.0});
  const Indices above = model.var("above", programme.steps.count, {.cost = 1.0});
  for (const Indices& columns : programme.V) {
    if (columns.empty()) continue;
    Series lo, hi;
    for (const int column : columns) {
      lo.push_back(std::exchange(model.lb[column], 0));
      hi.push_back(std::exchange(model.ub[column], INF));
    }
    // What hangs on a bus may ask for more and for less at once.
    model.add({{columns}, {below}}, {.lo = lo});
    model.add({{columns}, {above, -1.0}}, {.hi = hi});
  }
  const Series drops = voltage_drops(programme);
  for (std::size_t k = 0; k < programme.branches.size(); ++k) {
    const Series currents = programme.currents(v[programme.branches[k].i]);
    model.add_cost(programme.L[k], scaled(currents, 1.01 * std::max(0.0, drops[k])));
  }
  milp::Solver solver(model);
  milp::Solution found;
  try {
    do {
      found =
          budget.step([&] { return solver.solve({.time_limit = budget.left(), .relaxed = true}); });
    } while (budget.spare() > 0 && cuts.add_broken(model, found.x));
  } catch (const milp::InfeasibleError&) {
    if (found.x.empty()) return "";
  }
  Voltages reached;
  for (const Indices& columns : programme.V) reached.push_back(found.values(columns));
  laterals.add_voltages(reached);

  constexpr double rounding = 1e-5;  // of the limits
  double worst = rounding;
  std::string words;
  for (const int bus : programme.tree.order) {
    for (int step = 0; step < programme.steps.count; ++step) {
      const double v2 = reached[bus][step];
      const double low = 1 - v2 / programme.v_min;
      const double high = v2 / programme.v_max - 1;
      if (std::max(low, high) <= worst) continue;
      worst = std::max(low, high);
      words = in_words(programme, low > high ? "basse" : "haute", bus, step, v2);
    }
    if (bus == programme.tree.order.front() && !words.empty()) break;  // the source itself
  }
  return words;
}

}  // namespace der::opf
