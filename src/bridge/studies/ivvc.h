#pragma once

#include <string>

#include "circuit/network.h"
#include "request/request.h"

/// Compares ways to control the voltage and reactive power of the drawn feeder over a load profile.
/// Returns the section `ivvc` of the answer and writes what the best-equipped of them does onto the
/// dipoles.
std::string solve_ivvc(Network& network, const Request& request);
