#pragma once

#include <memory>

#include "circuit/network.h"
#include "loadflow/load_flow.h"

/// All regulating equipment of a drawn network together.
namespace regulation {

/// Puts the equipment of a freshly built network into its initial state, which every calculation
/// sees unless it regulates the equipment itself.
void normalize(Network& network);

/// Load flow of a network with all its equipment regulated.
void solve_load_flow(Network& network, std::unique_ptr<Method> method,
                     const SearchOptions& options = {});

}  // namespace regulation
