#pragma once

#include "bridge/drawing/feeder.h"
#include "der/feeder/result.h"

/// Solves the load flow of the drawn feeder and shows it in the drawing as the balanced load flow
/// does: voltages, currents, and the powers of the slack and of all units. What consumers draw is
/// in their currents; their `Pload` and `Qload` stay as drawn. Throws a refusal, and leaves the
/// drawing as it is, when the load flow does not converge.
der::LoadFlowResult show_load_flow(const Topology& topology, const DrawnFeeder& drawn,
                                   double load_scale = 1);
