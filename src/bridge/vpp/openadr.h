#pragma once

#include <chrono>
#include <string>

#include "bridge/vpp/demand_response.h"

namespace vpp {

/// The day after today, where the server stands.
std::chrono::sys_days tomorrow();

/// The events as the message `oadrDistributeEvent` of OpenADR 2.0b that a grid operator would send
/// on the eve of the delivery day, whose midnight is the beginning of the horizon. `request` is
/// what all events together ask for at each step, kW.
std::string openadr_payload(const std::vector<DREvent>& events, double dt, const Series& request,
                            std::chrono::sys_days delivery);

}  // namespace vpp
