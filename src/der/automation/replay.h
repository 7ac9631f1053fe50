#pragma once

#include <span>

#include "der/automation/fault_study.h"

namespace der::flisr {

/// Plays a fault in its two sequences, with automation and without it. `path` leads from the switch
/// that trips to the fault, and `situation` is what it leaves. Without `is_told` the scenario only
/// says how long which zone was without supply.
Scenario replay(const Fault& fault, const FlisrParams& params, std::span<const Zones::Step> path,
                Situation& situation, bool is_told);

}  // namespace der::flisr
