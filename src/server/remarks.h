#pragma once

#include "circuit/network.h"
#include "request/request.h"

/// Tells the user what the calculation leaves out of a drawing and its settings, or counts
/// otherwise than it is meant.
void add_remarks(Network& network, const Request& request);
