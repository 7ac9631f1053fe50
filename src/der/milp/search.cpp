#include "der/milp/search.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "base/deadline.h"
#include "der/milp/solver.h"

namespace der::milp {
namespace {

/// Solves easier programmes, whose least cost is at most that of the model. What their integers
/// suggest makes a plan, and the plan is good enough when it costs no more either.
class Search {
 public:
  Search(Model& model, const Hints& hints, const SolveOptions& options)
      : model_(model),
        hints_(hints),
        options_(options),
        planned_end_(time_for_solve(options.time_limit)),
        last_end_(time_for_solve(std::max(options.time_limit, options.patience))),
        plans_(model) {}

  Solution run() {
    try {
      return find();
    } catch (const InfeasibleError&) {
      if (!reserve_ || !last_end_.passed()) throw;
      return std::move(*reserve_);
    }
  }

 private:
  enum class Integers { without_eased, all };
  static constexpr double rounding = 1e-6;

  Solution find() {
    const double seconds = deadline().seconds();
    const Solution relaxed = solve_with_all_rows({.relaxed = true, .basis = options_.basis});
    if (relaxed.n_int == 0) return relaxed;
    first_solve_ = seconds - deadline().seconds();
    take_bound(relaxed);
    if (options_.start) plan(settled(*options_.start));
    if (!is_proven()) plan(hints_.fixed_costs ? gathered(relaxed) : settled(relaxed.x));
    if (!hints_.eased.empty()) improve(Integers::without_eased);
    // A plan that costs as little as the easier programme's point lacks nothing but proof.
    if (!best_ || !costs_at_most(easier_cost_)) improve(Integers::all);
    if (!best_) throw InfeasibleError(model_.name, out_of_time);
    best_->gap = gap();
    best_->status = is_proven() || is_complete_ ? "Optimal" : out_of_time;
    return std::move(*best_);
  }

  const Deadline& deadline() const { return best_ ? planned_end_ : last_end_; }

  double seconds_to_improve() const {
    return deadline().seconds() - (best_ ? 2 * first_solve_ : 0);
  }

  // The constant has no part in the gap.
  double cost(const Solution& solution) const { return solution.objective - model_.constant; }

  double gap() const {
    const double missing = cost(*best_) - bound_;
    return missing > rounding ? missing / std::abs(cost(*best_)) : 0;
  }

  bool costs_at_most(double other) const {
    return cost(*best_) - rounding * std::abs(cost(*best_)) <= other;
  }

  bool is_proven() const { return best_ && gap() <= options_.mip_rel_gap + rounding; }

  void take_bound(const Solution& solution) {
    const double least = cost(solution) - solution.gap * std::abs(cost(solution));
    bound_ = std::max(bound_, least);
  }

  Solution solve_with_all_rows(SolveOptions options) {
    for (;;) {
      options.time_limit = deadline().seconds();
      Solution solution = plans_.solve(options);
      if (!hints_.add_broken) return solution;
      longest_ = std::max(longest_, options.time_limit - deadline().seconds());
      // With further rows a solve may take several times as long as before.
      if (!best_ && deadline().seconds() < 4 * longest_) put_aside(solution);
      if (deadline().passed() || !hints_.add_broken(model_, solution.x)) return solution;
      options.basis = nullptr;  // the solver goes on from its own
    }
  }

  // Makes a plan with the rows that there are.
  void put_aside(const Solution& solution) {
    const Series x = settled(solution.x);
    try {
      reserve_ = plans_.solve({.time_limit = deadline().seconds(), .held = &x});
      reserve_->status = out_of_time;
    } catch (const InfeasibleError&) {
      // These integers don't go together.
    }
  }

  Series settled(Series x) const {
    hints_.settle(x);
    return x;
  }

  // Keeps the integers of a point, and finds the best for the rest.
  void plan(const Series& x) {
    try {
      Solution found = solve_with_all_rows({.held = &x});
      if (!best_ || found.objective < best_->objective) best_ = std::move(found);
    } catch (const InfeasibleError&) {
      // These integers don't go together.
    }
  }

  // As `settled`, for a relaxed point. A tenth of a running set is charged with what a whole one
  // costs, and one that can't run with ever more, until the columns have gathered where they are
  // worth their price.
  Series gathered(const Solution& relaxed) {
    constexpr int most_rounds = 10;
    constexpr double dearer = 10;
    Series x = relaxed.x;
    Series whole = settled(x);
    Series cost = model_.cost;
    try {
      // The plan that this leads to takes up to half the time of the first solve, which begins far
      // off.
      double longest = 0;  // of the rounds, s
      const auto has_time = [&] { return deadline().seconds() > 2 * longest + first_solve_ / 2; };
      for (int round = 0; round < most_rounds && has_time(); ++round) {
        bool is_whole = true;
        for (int k = 0; k < model_.columns(); ++k) {
          if (!model_.is_integer[k] || model_.cost[k] == 0 || x[k] < rounding) continue;
          is_whole = is_whole && std::abs(whole[k] - x[k]) < rounding;
          cost[k] = whole[k] > 0 ? model_.cost[k] * whole[k] / x[k] : dearer * cost[k];
        }
        if (is_whole) break;
        const double left = deadline().seconds();
        x = solve_with_all_rows(
                {.relaxed = true, .cost = &cost, .basis = round == 0 ? &relaxed.basis : nullptr})
                .x;
        longest = std::max(longest, left - deadline().seconds());
        whole = settled(x);
      }
    } catch (const InfeasibleError&) {
      // Time has run out.
    }
    return whole;
  }

  // Solves again as long as the plan shows rows that were missing.
  void improve(Integers integers) {
    for (int rows = -1; !is_proven() && model_.rows() > rows && seconds_to_improve() > 0;) {
      rows = model_.rows();
      Model programme = model_;
      if (integers == Integers::without_eased) {
        for (const int column : hints_.eased) programme.is_integer[column] = false;
      }
      // The rest of the time is for the model's own integers, or for the plan.
      constexpr double share = 0.75;
      try {
        const Solution solution = programme.solve({.time_limit = share * seconds_to_improve(),
                                                   .mip_rel_gap = options_.mip_rel_gap,
                                                   .start = best_ ? &best_->x : nullptr});
        take_bound(solution);
        if (integers == Integers::without_eased) easier_cost_ = cost(solution);
        plan(integers == Integers::all ? solution.x : settled(solution.x));
        if (!best_ && integers == Integers::all) best_ = solution;
        is_complete_ = integers == Integers::all && solution.optimal() && model_.rows() == rows;
      } catch (const InfeasibleError&) {
        if (!best_ && integers == Integers::all) throw;
      }
    }
  }

  Model& model_;
  const Hints& hints_;
  const SolveOptions& options_;
  const Deadline planned_end_;
  const Deadline last_end_;  // without a plan
  double first_solve_ = 0;   // s
  Solver plans_;
  double longest_ = 0;  // of its solves, s
  std::optional<Solution> best_;
  std::optional<Solution> reserve_;  // breaks some rows
  double bound_ = -INF;              // no point costs less
  double easier_cost_ = -INF;        // of the best point with the eased columns free
  bool is_complete_ = false;         // the whole model was solved
};

}  // namespace

Solution search(Model& model, const Hints& hints, const SolveOptions& options) {
  return Search(model, hints, options).run();
}

}  // namespace der::milp
