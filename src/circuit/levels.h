#pragma once

#include "circuit/dipole.h"

/// Whether a voltage, per unit of the level, belongs to it, or a ratio leaves the level the same.
inline bool same_level(double ratio) { return ratio >= 0.7 && ratio <= 1.4; }

/// By how much the level at `portIn` exceeds that at `portOut`; 1 where the dipole makes none.
double level_ratio(const Dipole& dipole);
