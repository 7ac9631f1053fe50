#pragma once

#include <vector>

#include "circuit/network.h"

/// Voltages of a network without load, given that of one node, whose unit they have. Nodes that
/// nothing joins to that one have 0. Where there are transformers, they count with their whole
/// ratios.
std::vector<Complex> no_load_voltages(const Network& network, int node, Complex voltage);
