#pragma once

#include "circuit/network.h"
#include "protection/fault.h"
#include "protection/protection.h"

namespace protection {

/// Finds the device that trips first, and warns where one opens that a breaker nearer to the fault
/// should have spared. Breakers that feed the fault from different sides must all open. `fault` is
/// a terminal there, or null.
void check_selectivity(Result& result, const Network& network, const Fault& fault);

}  // namespace protection
