#pragma once

#include <string>

#include "request/request.h"

/// Simulates how the drawn network moves through the events of the request. Returns the section
/// `dynamics` of the answer and leaves the series of every bus on its dipoles.
std::string solve_dynamics(Network& network, const Request& request);
