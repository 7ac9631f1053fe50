#pragma once

#include "circuit/network.h"
#include "request/request.h"
#include "shortcircuit/error.h"
#include "shortcircuit/result.h"

struct ShortCircuitSolution {
  ShortCircuitResult result;
  ElementValues elements;
};

/// Computes the fault that a request asks for, after IEC 60909: an equivalent voltage source at the
/// fault, symmetrical components, and converters as limited current sources. The request's network
/// gives its frequency and voltage levels, which follow from that of the fault where it is known,
/// and stays as it is otherwise, but for its warnings. Throws a ShortCircuitError when the fault
/// cannot be computed.
ShortCircuitSolution solve_short_circuit(const Request& request, Network& network);
