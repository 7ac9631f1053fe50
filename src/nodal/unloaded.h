#pragma once

#include "nodal/equations.h"

/// Puts the free voltages where they are without loads, but with all that takes or gives a power
/// with the square of its voltage, such as capacitors. False when there are no such voltages.
bool unload(Equations& equations);
