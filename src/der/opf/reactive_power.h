#pragma once

#include "der/opf/programme.h"

namespace der::opf {

/// Reactive power costs nothing, so a solution may let the units on a bus, and at the source the
/// grid, supply it against each other. Leaves only what is left of it for the network, which
/// changes neither flows nor voltages.
void cancel_opposite(const Programme& programme, Series& x);

/// What is found when time runs out may ask more of an inverter than its rating allows. Cuts its
/// reactive power to what the rating leaves beside the active power; the source supplies the rest.
void keep_to_ratings(const Programme& programme, Series& x);

}  // namespace der::opf
