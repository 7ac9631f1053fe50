#pragma once

#include <string>

#include "request/request.h"

/// Studies of the drawn network as a three-phase feeder. Each returns its section of the answer and
/// leaves a state of the network on the dipoles.

/// The load flow at one load factor.
std::string solve_distribution_lf(Network& network, const Request& request);

/// The largest power that one node can take in.
std::string solve_hosting_capacity(Network& network, const Request& request);

/// One load flow for each step of a load profile.
std::string solve_time_series(Network& network, const Request& request);
