#pragma once

#include "base/series.h"
#include "bridge/drawing/topology.h"

namespace vpp {

/// Who does what at each step, kW; positive powers feed the network.
struct SetPoints {
  const Dipole* dipole;
  Series power;
};

/// What a plan does to the network at each step.
struct NetworkState {
  Series v_min, v_max;  ///< pu
  Series loading;       ///< of the fullest branch, percent
};

/// One load flow for each step. The drawn loads are multiplied by `load_factors`; of the drawn
/// units only those with set points feed or draw. Throws a refusal that names a step without
/// solution.
NetworkState check_network(const Topology& topology, const std::vector<SetPoints>& units,
                           const Series& load_factors);

}  // namespace vpp
