#include "der/opf/schedule.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "der/milp/search.h"
#include "der/milp/solver.h"
#include "der/opf/cuts.h"
#include "der/opf/laterals.h"

namespace der::opf {
namespace {

using milp::InfeasibleError;
using milp::Model;
using milp::Solution;

double highest(const Series& values) { return *std::max_element(values.begin(), values.end()); }
double lowest(const Series& values) { return *std::min_element(values.begin(), values.end()); }

/// A line at a step.
struct Place {
  std::size_t branch;
  int step;
};

/// Where a schedule burns energy in the lines because that pays: the squared current stands well
/// above what the powers make of it.
std::vector<Place> burning(const Programme& programme, const Series& x) {
  constexpr double smallest_loss = 1e-5;  // MW
  std::vector<Place> places;
  for (std::size_t k = 0; k < programme.branches.size(); ++k) {
    const double ohm = programme.branches[k].charged_ohm();
    if (ohm == 0) continue;
    for (int step = 0; step < programme.steps.count; ++step) {
      const double current = x[programme.L[k][step]];
      const Complex power(x[programme.P[k][step]], x[programme.Q[k][step]]);
      const bool is_exceeded = current > 1.2 * std::norm(power) / programme.square;
      if (is_exceeded && current * ohm > smallest_loss) places.push_back({k, step});
    }
  }
  return places;
}

/// What losses are charged besides the energy that they take, so that no schedule burns energy in
/// the lines where that pays. They are charged more where one does, and nowhere else: all other
/// units would be cut for losses that cost them less than they earn.
class LossCharges {
 public:
  explicit LossCharges(const Programme& programme)
      : programme_(programme), factors_(programme.branches.size(), Series(programme.steps.count)) {
    const OPFProblem& problem = programme.problem;
    double curtailing = programme.surplus_charge;
    for (const OPFRenewable& source : problem.renewables) {
      curtailing = std::max(curtailing, source.curtail_cost);
    }
    const double buying = highest(problem.price_import);
    least_ = std::max({problem.loss_penalty, 1 + curtailing, 1 - lowest(problem.price_import)});
    highest_ = std::max(buying, highest(problem.price_export)) + curtailing;
  }

  /// To the columns of a programme with the losses at these voltages.
  void add_to(Model& model, const Voltages& v) const {
    for (std::size_t k = 0; k < programme_.branches.size(); ++k) {
      const Branch& branch = programme_.branches[k];
      const double ohm = branch.charged_ohm();
      if (ohm == 0) continue;
      // What a squared current saves elsewhere where it lowers a voltage that is too high.
      const double saved = highest_ * (branch.r * branch.r + branch.x * branch.x) / (2 * ohm);
      Series charges = programme_.currents(v[branch.i]);
      for (std::size_t step = 0; step < charges.size(); ++step) {
        charges[step] *=
            std::max(least_ * ohm, factors_[k][step] * saved) * programme_.steps.per_mw();
      }
      model.add_cost(programme_.L[k], charges);
    }
  }

  /// False when one of them is as high as makes sense.
  bool raise(const std::vector<Place>& places) {
    return std::ranges::all_of(places, [&](const Place& place) {
      double& factor = factors_[place.branch][place.step];
      factor = factor == 0 ? 1 : 100 * factor;
      return factor <= 100;
    });
  }

 private:
  const Programme& programme_;
  double least_;    // F/kWh
  double highest_;  // F/kWh
  std::vector<Series> factors_;
};

// Relative, but for what rounding makes of it.
double largest_error(const Programme& programme, const Schedule& schedule) {
  double rounding = 0;  // kW
  const double current = least_square * programme.square / std::pow(programme.kv, 2);
  for (const Branch& branch : programme.branches) rounding += 1000 * branch.r * current;
  double largest = 0;
  for (std::size_t step = 0; step < schedule.loss_linear.size(); ++step) {
    const double exact = schedule.loss_quadratic[step];
    const double difference = std::abs(schedule.loss_linear[step] - exact);
    if (difference > rounding) largest = std::max(largest, (difference - rounding) / exact);
  }
  return largest;
}

Schedule schedule_of(const Programme& programme, const Voltages& v, const Laterals& laterals,
                     Solution solution) {
  const Series& x = solution.x;
  Schedule schedule;
  const Series& price = programme.model.cost;
  schedule.cost = std::inner_product(x.begin(), x.end(), price.begin(), programme.model.constant);
  for (const Indices& columns : programme.V) schedule.v.push_back(solution.values(columns));
  laterals.add_voltages(schedule.v);
  schedule.loss_linear = laterals.loss(v);
  schedule.loss_quadratic = laterals.loss(schedule.v);
  for (std::size_t k = 0; k < programme.branches.size(); ++k) {
    const Branch& branch = programme.branches[k];
    const Series currents = programme.currents(v[branch.i]);
    for (int step = 0; step < programme.steps.count; ++step) {
      const Complex power(x[programme.P[k][step]], x[programme.Q[k][step]]);
      schedule.loss_linear[step] += 1000 * branch.r * currents[step] * x[programme.L[k][step]];
      schedule.loss_quadratic[step] +=
          1000 * branch.r * std::norm(power) / schedule.v[branch.i][step];
    }
  }
  schedule.loss_error = largest_error(programme, schedule);
  schedule.solution = std::move(solution);
  return schedule;
}

// Batteries and the feeder keep the direction that outweighs the other. A set runs where it is
// asked for at least its lowest power.
void settle(const Programme& programme, Series& x) {
  for (std::size_t k = 0; k < programme.storages.size(); ++k) {
    const StorageColumns& battery = programme.storages[k];
    const double both_ways = std::pow(programme.problem.storages[k].eta, 2);
    for (std::size_t step = 0; step < battery.z.size(); ++step) {
      x[battery.z[step]] = both_ways * x[battery.pc[step]] > x[battery.pd[step]];
    }
  }
  for (std::size_t step = 0; step < programme.dir.size(); ++step) {
    x[programme.dir[step]] = x[programme.import[step]] >= x[programme.exported[step]];
  }
  for (std::size_t k = 0; k < programme.gensets.size(); ++k) {
    const GensetColumns& set = programme.gensets[k];
    const OPFGenset& data = programme.problem.gensets[k];
    const double lowest = data.p_min_pu * data.p_rated / 1000 - 1e-6;
    for (std::size_t step = 0; step < set.u.size(); ++step) {
      x[set.u[step]] = x[set.u[step]] > 1e-6 && x[set.p[step]] >= lowest;
    }
  }
}

constexpr const char* too_high = "tension trop haute";

// Whether there would be a schedule without upper limits of the voltages.
bool is_voltage_too_high(const Programme& programme, Model model) {
  for (const Indices& columns : programme.V) {
    for (const int column : columns) model.ub[column] = INF;
  }
  try {
    model.solve({.relaxed = true});
    return true;
  } catch (const InfeasibleError&) {
    return false;
  }
}

// The best schedule with the losses at these voltages.
Schedule least_cost(const Programme& programme, const LossCharges& charges, const Voltages& v,
                    Cuts& cuts, const milp::SolveOptions& options) {
  const Laterals laterals(programme, v);
  Model model = programme.model_at(v, laterals);
  charges.add_to(model, v);
  cuts.add_found(model);
  Indices directions = programme.dir;
  for (const StorageColumns& battery : programme.storages) {
    directions.insert(directions.end(), battery.z.begin(), battery.z.end());
  }
  const milp::Hints hints = {
      .settle = [&](Series& x) { settle(programme, x); },
      .eased = directions,
      .add_broken = [&](Model& m, const Series& x) { return cuts.add_broken(m, x); }};
  try {
    return schedule_of(programme, v, laterals, milp::search(model, hints, options));
  } catch (const InfeasibleError& failure) {
    if (failure.reason != milp::contradictory || !is_voltage_too_high(programme, model)) throw;
    throw InfeasibleError(programme.model.name, too_high);
  }
}

// Why a schedule that burns energy in the lines is none.
InfeasibleError excess(const Programme& programme, const Solution& solution) {
  return {programme.model.name, solution.optimal() ? too_high : milp::out_of_time};
}

}  // namespace

// Each solve knows the voltages and powers of the one before, and leaves time for a further one as
// soon as it has a plan.
Schedule find_schedule(const Programme& programme, const OPFOptions& options) {
  constexpr double rough_gap = 1e-3;  // for the solves that only find the losses
  // No loss is counted too high before the voltages are known.
  Voltages v(programme.tree.names.size(), Series(programme.steps.count, programme.v_max));
  Cuts cuts(programme);
  LossCharges charges(programme);
  milp::Basis basis;
  std::optional<Schedule> best;
  const auto agrees = [&](const Schedule& found) { return found.loss_error < options.tol_loss; };
  int solves = 0;
  int left = std::max(options.iterations, 1);
  while (left > 0) {
    // A large programme overruns its time a little. A tenth of a second means that there is none.
    const double rest = 0.9 * milp::time_for_solve(INF);
    if (best && rest < 0.1) break;
    const bool is_fine = left == 1 || (best && agrees(*best));
    ++solves;
    std::optional<Schedule> found;
    try {
      found = least_cost(programme, charges, v, cuts,
                         {.time_limit = std::min(options.time_limit, rest / std::min(left, 2)),
                          .patience = std::min(options.time_limit, rest),
                          .mip_rel_gap = is_fine ? options.gap : std::max(options.gap, rough_gap),
                          .start = best ? &best->solution.x : nullptr,
                          .basis = basis.rows.empty() ? nullptr : &basis});
    } catch (const InfeasibleError& failure) {
      // With losses that were too low there may have been one.
      const bool is_proven = failure.reason == milp::contradictory || failure.reason == too_high;
      if (!best || (is_proven && !agrees(*best))) throw;
      break;
    }
    basis = found->solution.basis;
    if (const auto places = burning(programme, found->solution.x); !places.empty()) {
      if (charges.raise(places)) continue;
      if (best) break;
      throw excess(programme, found->solution);
    }
    const bool is_last = agrees(*found) && (left == 1 || found->solution.gap <= options.gap);
    if (!is_last) {
      found->solution.status = milp::out_of_time;  // unless a further solve finds a better one
      --left;
      v = found->v;
    }
    if (!best || is_last || found->loss_error <= best->loss_error) best = std::move(found);
    if (is_last) break;
  }
  best->solves = solves;
  return std::move(*best);
}

}  // namespace der::opf
