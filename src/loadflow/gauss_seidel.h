#pragma once

#include <optional>

#include "circuit/load_flow.h"

/// Load flow that corrects one bus after the other.
namespace gauss_seidel {

/// As `newton_raphson::solver`. `accel` multiplies the corrections of load buses.
LoadFlow solver(double precision, std::optional<int> maxIter = 500, double accel = 1.0);

}  // namespace gauss_seidel
