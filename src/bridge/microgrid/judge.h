#pragma once

#include <optional>
#include <vector>

#include "bridge/microgrid/limits.h"
#include "bridge/microgrid/outcome.h"

namespace microgrid {

/// What is judged of an island, at times of equal distance.
struct IslandCurves {
  const Series& t;
  const Series& frequency;              ///< Hz; empty when the island has no source
  std::vector<const Series*> voltages;  ///< of its buses, pu
};

/// Adds the indicators and checks of frequency and voltage after a disturbance. An island that has
/// come back to the grid has to settle from then on, at the nominal frequency; any other one from
/// the disturbance on, wherever it ends.
void judge(const std::string& code, const IslandCurves& curves, const Limits& limits,
           double disturbance, std::optional<double> reconnection, TestOutcome& outcome);

}  // namespace microgrid
