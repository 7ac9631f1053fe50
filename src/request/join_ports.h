#pragma once

#include "circuit/network.h"

/// Joins the ports of a network as they name each other. Warns of Ids that several ports have, and
/// of those that none has.
void join_ports(Network& network);
