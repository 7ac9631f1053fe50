#pragma once

#include <vector>

#include "circuit/network.h"

/// Closed switches between a point of the network and the neutral. What leads to them are contacts,
/// lines and transformers.
namespace earthing_switches {

/// Which terminals, by their place, one of them earths.
std::vector<char> earthed(const Network& network);

/// Refuses one on a point that the slack feeds. Warns of one at the far end of a line, since a load
/// may be drawn like that.
void check(Network& network);

}  // namespace earthing_switches
