#pragma once

#include <span>

#include "der/automation/zones.h"

namespace der::flisr {

/// What the fault passage indicators tell about a fault.
struct Location {
  ZoneSet zones;         ///< where it may lie
  std::vector<int> lit;  ///< switches whose indicator has seen the fault current
};

/// `path` leads from the device that tripped to the fault, `closed` is the configuration before.
Location loc_region(const Zones& zones, const Configuration& closed,
                    std::span<const Zones::Step> path);

}  // namespace der::flisr
