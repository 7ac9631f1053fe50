#pragma once

#include <string>

#include "circuit/network.h"
#include "request/request.h"

/// Simulates the smart meters of all customers on the drawn feeder over some days, finds those who
/// steal energy from the meters' data, and tells how the data reach the concentrators. Returns the
/// section `ami` of the answer and writes the stations' results onto their load buses.
std::string solve_ami(Network& network, const Request& request);
