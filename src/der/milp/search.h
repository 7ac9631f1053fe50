#pragma once

#include <functional>

#include "der/milp/model.h"

namespace der::milp {

/// What a study knows about its programme, so that its least-cost point is found much sooner.
struct Hints {
  /// Gives the integer columns of a point whole values that suit the others.
  std::function<void(Series& x)> settle;

  /// Integer columns that hardly ever move the cost, such as those that keep a battery from
  /// charging while it discharges. They are left to `settle` as long as that costs nothing.
  Indices eased = {};

  /// Whether integer columns cost much by themselves, as sets that run. The relaxed programme then
  /// has many run in part, and what these suggest is a poor plan.
  bool fixed_costs = false;

  /// Adds the rows that a point breaks, of a family too large to state in full. False when there
  /// are none. What is found when time runs out may still break some.
  std::function<bool(Model& model, const Series& x)> add_broken = {};
};

/// As `Model::solve`. The model may get further rows.
Solution search(Model& model, const Hints& hints, const SolveOptions& options = {});

}  // namespace der::milp
