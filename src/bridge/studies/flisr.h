#pragma once

#include <string>

#include "circuit/network.h"
#include "request/request.h"

/// Replays a fault on the drawn feeder, with automation and without it, and adds up the faults of a
/// year. Returns the section `flisr` of the answer and writes the interruption of each bus, its
/// voltage afterwards and the state of each switch onto the dipoles.
std::string solve_flisr(Network& network, const Request& request);
