#pragma once

#include <optional>

#include "circuit/load_flow.h"

/// Newton-Raphson load flow in polar coordinates.
namespace newton_raphson {

/// A solver for one network; it keeps what it found out about the network for its next run.
/// `precision` is the largest power mismatch, per unit; without `maxIter` nothing but convergence
/// or a singular Jacobian ends a run.
LoadFlow solver(double precision, std::optional<int> maxIter = 50);

}  // namespace newton_raphson
