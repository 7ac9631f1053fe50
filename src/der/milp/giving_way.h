#pragma once

#include "der/milp/search.h"

namespace der::milp {

/// A requirement, such as a spinning reserve, that gives way where load would be shed to keep it.
struct Requirement {
  /// How far each row of it is missed. At first they are 0, and have no cost.
  Indices missing;
  double price;  ///< of these columns, for each unit of `weights`. No part of the cost
  Indices shed;  ///< what is not given up for it, as many
  Series load;   ///< from which that is shed
  Series weights;
  Indices sizes = {};  ///< columns that keep the values with which the requirement is met

  /// Whether a plan sheds next to nothing.
  bool is_served(const Solution& solution) const;
};

/// As `search`. Where the plan sheds load, one without the requirement shows how much has to be
/// shed in any case, and a further one, which sheds no more than that, misses as little of the
/// requirement as is worth its price. Where time runs out before that, the first plan stands.
/// `first` is the budget of the first plan, `rest` that of the others.
Solution search(Model& model, const Hints& hints, const Requirement& requirement,
                const Budget& first, const Budget& rest, const SolveOptions& options);

}  // namespace der::milp
