#pragma once

#include "circuit/network.h"

/// A capacitor in series with others at 0 Hz, or null. Their charges decide how these share their
/// voltage, and no drawing tells them.
const Dipole* capacitor_in_series(const Network& network);
