#include "bridge/vpp/network_check.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/texts.h"
#include "bridge/drawing/feeder.h"
#include "der/feeder/loadflow3ph.h"

namespace vpp {

NetworkState check_network(const Topology& topology, const std::vector<SetPoints>& units,
                           const Series& load_factors) {
  der::Feeder feeder = to_feeder(topology, {.ev_as_der = true}).feeder;
  feeder.ders.clear();
  for (const SetPoints& unit : units) {
    // A rating that never holds a set point back.
    feeder.ders.push_back({.bus = topology.names[*unit.dipole->getBusIndex()],
                           .s_kva = 1e9,
                           .control = {.mode = "q"}});
  }
  der::loadflow3ph::Sweep sweep(feeder);
  NetworkState state;
  for (std::size_t step = 0; step < load_factors.size(); ++step) {
    for (std::size_t k = 0; k < units.size(); ++k) sweep.set_power(k, units[k].power[step]);
    const der::LoadFlowResult result = sweep.solve({.load_scale = load_factors[step]});
    if (!result.converged) {
      throw refusal(texts::format("balayage non convergé au pas %d", {step}));
    }
    double loading = 0;
    for (const double percent : result.loading_pct) {
      if (std::isfinite(percent)) loading = std::max(loading, percent);
    }
    state.v_min.push_back(result.v_min().value);
    state.v_max.push_back(result.v_max().value);
    state.loading.push_back(loading);
  }
  return state;
}

}  // namespace vpp
