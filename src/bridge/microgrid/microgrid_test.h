#pragma once

#include <string>

#include "circuit/network.h"
#include "request/request.h"

/// Tests how the drawn microgrid leaves the grid, lives without it and comes back, and how it is
/// operated. Returns the section `microgridTest` of the answer and writes the curves of the first
/// test onto the buses.
std::string solve_microgrid_test(Network& network, const Request& request);
