#pragma once

#include "der/sizing/plant.h"

namespace der::sizing {

/// The plant of least cost, or the best one found in time. Throws an InfeasibleError when there is
/// none.
milp::Solution least_cost(const SizingProblem& problem, const Hours& hours, Plant& plant,
                          const SizingOptions& options);

}  // namespace der::sizing
