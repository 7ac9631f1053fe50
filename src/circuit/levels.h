#pragma once

#include "circuit/dipole.h"

/// Whether a voltage belongs to a level: 21 kV behind 63/21 kV does to 20 kV, but 15 kV beside 20
/// kV is a level of its own.
inline bool is_about(double voltage, double level) {
  return voltage > 0.88 * level && voltage < 1.13 * level;
}

/// By how much the level at `portIn` exceeds that at `portOut`; 1 where the dipole makes none.
double level_ratio(const Dipole& dipole);
