#pragma once

#include "request/request.h"
#include "server/answer.h"

/// Computes the fault that a request describes and what follows from it: what the protective
/// devices do, the devices that earth the neutral, and the surge arresters. The elements' values go
/// onto the dipoles of the network.
Outcome run_short_circuit(Network& network, const Request& request);
