#pragma once

#include <vector>

#include "bridge/drawing/topology.h"
#include "der/feeder/feeder.h"

/// The drawn network as a three-phase feeder, and what its records stand for. Its buses are the
/// nodes from 1 on, its branches the series elements.
struct DrawnFeeder {
  der::Feeder feeder;
  std::vector<Dipole*> loads;  ///< the bus dipole of each load; null for what no bus dipole draws
  std::vector<Dipole*> units;  ///< the bus dipole of each unit
};

/// What the study leaves out to model it itself.
struct FeederOptions {
  bool ev_as_der = false;    ///< fleets of electric vehicles are no loads
  bool caps_as_load = true;  ///< capacitor banks are loads
};

/// Throws a BridgeError for a drawing that is no feeder. Powers that follow no load factor, those
/// of capacitor banks and of generators drawn as load buses, say so in their loads.
DrawnFeeder to_feeder(const Topology& topology, const FeederOptions& options = {});
