#pragma once

#include "der/opf/opf.h"

namespace der::opf {

/// What the three-phase load flow finds for a schedule, one value for each step; NaN for a step
/// that has no load flow.
struct Replay {
  Series loss_kw;
  Series v_min, v_max;  ///< over all phases of all buses, pu
};

/// Holds the units at the powers of the schedule. Throws a LoadFlowError when the voltages of a
/// step collapse.
Replay replay(const OPFProblem& problem, const OPFResult& schedule);

}  // namespace der::opf
