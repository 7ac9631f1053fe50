#pragma once

#include <optional>
#include <vector>

#include "der/automation/checks.h"

namespace der::flisr {

/// The grid before a fault. Its configuration is radial.
struct NormalOperation {
  /// Solves it with all generators. The other members mean something if it has a load flow.
  NormalOperation(const Zones& zones, Checks& checks);

  Configuration closed;
  ZoneSet supplied;
  Check check;
  std::vector<Complex> voltages;  ///< of each node, per unit
  /// Of each node the edge from the source over which it is supplied; none for the source.
  std::vector<std::optional<int>> feeders;
  Parts parts;
};

}  // namespace der::flisr
