#pragma once

#include <string>

#include "request/request.h"

/// Finds the least-cost operation of the drawn microgrid or site over the load profile of the
/// request. Returns the section `dispatch` of the answer and leaves the plan of every unit on its
/// dipole.
std::string solve_dispatch(Network& network, const Request& request);
