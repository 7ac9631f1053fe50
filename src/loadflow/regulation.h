#pragma once

#include "circuit/load_flow.h"
#include "circuit/network.h"

/// All regulating equipment of a drawn network together.
namespace regulation {

/// Puts the equipment of a freshly built network into its initial state, which every calculation
/// sees unless it regulates the equipment itself. Tap changers that it won't move are warned of.
void normalize(Network& network, bool moves_taps);

/// Load flow with all equipment regulated around a solver.
void solve_load_flow(Network& network, const LoadFlow& solver);

}  // namespace regulation
