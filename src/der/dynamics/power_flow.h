#pragma once

#include "der/dynamics/devices.h"
#include "der/dynamics/network.h"

namespace der::rms {

/// What a simulation starts from, per unit of the network's base.
struct OperatingPoint {
  std::vector<Complex> V;  ///< of each bus; 0 where nothing supplies it
  std::vector<Complex> S;  ///< delivered by each device, in their order
};

/// The load flow before a simulation. Loads draw their power; motors and compensators draw and
/// deliver what they do at the voltage of their bus. Throws a ValueError when no device holds a
/// voltage and its angle, and a RuntimeError when there is no solution.
OperatingPoint power_flow(const RNetwork& net, const Devices& devices);

}  // namespace der::rms
