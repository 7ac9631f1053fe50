#pragma once

#include <optional>

#include "circuit/load_flow.h"

/// Load flow with one constant matrix for the angles and one for the magnitudes.
namespace fast_decoupled {

/// As `newton_raphson::solver`.
LoadFlow solver(double precision, std::optional<int> maxIter = 100);

}  // namespace fast_decoupled
