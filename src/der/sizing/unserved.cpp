#include "der/sizing/unserved.h"

#include <algorithm>
#include <utility>

#include "base/numbers.h"
#include "base/texts.h"
#include "der/milp/solver.h"

namespace der::sizing {
namespace {

constexpr double rounding = 1e-3;  // kW that the solver's tolerance may leave

std::string kilowatts(double power) { return numbers::fixed(power, 1) + " kW"; }

std::string highest(const Series& powers, const Hours& hours) {
  const auto most = std::ranges::max_element(powers);
  const int hour = static_cast<int>(most - powers.begin());
  return texts::format("%s au pas %d du jour %d",
                       {kilowatts(*most), hour % hours.of_day, hour / hours.of_day});
}

}  // namespace

std::string unserved_load(SizingProblem problem, const Hours& hours) try {
  // Only what isn't served costs, and much less what isn't held ready.
  problem.max_unserved = 1;
  const double renewable = std::exchange(problem.min_renewable, 0);
  Plant plant(problem, hours);
  milp::Model& model = plant.model;
  std::ranges::fill(model.cost, 0);
  model.add_cost(plant.shed, 1);
  model.add_cost(plant.missing, 0.01);
  for (const int column : plant.missing) model.ub[column] = INF;
  const milp::Solution solution = model.solve({.time_limit = 5, .mip_rel_gap = 0.01});
  if (!solution.optimal()) return "";
  const Series shed = solution.values(plant.shed);
  const Series missing = solution.values(plant.missing);
  if (const double most = std::ranges::max(shed); most > rounding) {
    const double least = problem.dg_p_min_pu * problem.dg_unit_kw;
    const bool has_set = solution.x[plant.dg_n.front()] > 0.5;
    return "charge non servie : " + highest(shed, hours) +
           (has_set && most < least ? " ; un groupe ne descend pas sous " + kilowatts(least) : "");
  }
  if (!missing.empty() && std::ranges::max(missing) > rounding) {
    return "réserve tournante incomplète : il manque " + highest(missing, hours);
  }
  if (!(renewable > 0)) return "";
  return "part renouvelable inférieure à " + numbers::significant(100 * renewable, 4) + " %";
} catch (const milp::InfeasibleError&) {
  return "";
}

}  // namespace der::sizing
