#pragma once

#include "der/opf/programme.h"

namespace der::opf {

/// Reactive power costs nothing, so a solution may let the units on a bus, and at the source the
/// grid, supply it against each other. Leaves only what is left of it for the network, which
/// changes neither flows nor voltages.
void cancel_opposite(const Programme& programme, Series& x);

}  // namespace der::opf
