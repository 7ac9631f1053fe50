#pragma once

#include <vector>

#include "circuit/network.h"

/// Which nodes are at 0 V: those that transformers refer to, and the lowest one of every other
/// part whose potential nothing decides. Current sources join no parts. The equivalents are
/// those of the network's branches.
std::vector<char> reference_nodes(const Network& network,
                                  const std::vector<Equivalent>& equivalents);
