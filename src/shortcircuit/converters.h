#pragma once

#include "circuit/dipole.h"

/// Sources behind a converter feed a fault with a limited current and not through an impedance.
namespace converters {

/// A generator that its equipment data model as a limited current.
bool is_current_source(const Dipole& dipole);

/// Short-circuit current of a converter at that nominal voltage (kV line to line), A; 0 when its
/// data give none.
double current(Dipole& dipole, double Un);

}  // namespace converters
