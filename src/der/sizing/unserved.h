#pragma once

#include <string>

#include "der/sizing/plant.h"

namespace der::sizing {

/// Why no plant is possible, in words for the user: the most load that has to go unserved at an
/// hour, the most that the spinning reserve lacks, or the share of sun and wind that can't be had.
/// Empty when none of them is the reason, or hard to find.
std::string unserved_load(SizingProblem problem, const Hours& hours);

}  // namespace der::sizing
