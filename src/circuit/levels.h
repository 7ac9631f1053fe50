#pragma once

#include "circuit/dipole.h"

/// Whether a voltage, per unit of the level, belongs to it, or a ratio leaves the level the same.
inline bool same_level(double ratio) { return ratio >= 0.7 && ratio <= 1.4; }

/// Whether a nominal voltage stands for that of a level: 21 kV behind 63/21 kV does for 20 kV, but
/// 15 kV beside 20 kV is a level of its own.
inline bool is_about(double voltage, double level) {
  return voltage > 0.88 * level && voltage < 1.13 * level;
}

/// By how much the level at `portIn` exceeds that at `portOut`; 1 where the dipole makes none.
double level_ratio(const Dipole& dipole);
