#pragma once

#include <vector>

#include "circuit/network.h"

/// Voltages of a network without load, given that of one node, whose unit they have. Every
/// transformer counts with its whole ratio. Nodes that nothing joins to that one have 0.
std::vector<Complex> no_load_voltages(const Network& network, int node, Complex voltage);
