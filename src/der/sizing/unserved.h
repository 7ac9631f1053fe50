#pragma once

#include <string>

#include "der/sizing/plant.h"

namespace der::sizing {

/// Why no plant is possible, in words for the user: the most load that has to go unserved at an
/// hour, or the most that the spinning reserve lacks. Empty when neither is the reason.
std::string unserved_load(SizingProblem problem, const Hours& hours);

}  // namespace der::sizing
