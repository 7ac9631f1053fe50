#pragma once

#include "circuit/dipole.h"

/// Gives a bus dipole the phasors of its solved voltage (`V` and `phase`) and of the current with
/// which it exchanges a power, in MVA.
void write_phasors(Dipole& dipole, Complex power);
