#pragma once

#include <string>

#include "circuit/network.h"
#include "request/request.h"

/// Operates everything behind the drawn substation as one power plant at least cost, also when the
/// grid operator asks for a reduction, and checks the plan on the network. Returns the section
/// `vpp` of the answer and writes the plan onto the units' buses.
std::string solve_vpp(Network& network, const Request& request);
