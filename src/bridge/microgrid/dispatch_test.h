#pragma once

#include "bridge/microgrid/bench.h"
#include "bridge/microgrid/limits.h"
#include "bridge/microgrid/outcome.h"

namespace microgrid {

/// Test T6: operates the island at least cost over the horizon of the request, with the grid and
/// without it.
TestOutcome run_dispatch_test(const Bench& bench, const Request& request, const Limits& limits);

}  // namespace microgrid
