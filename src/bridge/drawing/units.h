#pragma once

#include "circuit/dipole.h"
#include "der/dispatch/dispatch.h"
#include "der/feeder/feeder.h"

/// What a STATCOM or SVC can do: Mvar at 1 per unit, and its droop line in per unit.
struct VarData {
  explicit VarData(const Dipole& dipole);

  double qmax, qind, vref, slope;
};

/// The unit behind an inverter that a generator bus stands for, still without its `bus`. It is
/// rated for `highest` times the drawn power when the drawing gives no rating.
der::DER der_of(const Dipole& dipole, double highest = 1);

/// The fleet of electric vehicles that a load bus stands for.
der::dispatch::EVFleet ev_fleet(const Dipole& dipole);
