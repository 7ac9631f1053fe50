#include "der/automation/fault_location.h"

namespace der::flisr {

Location loc_region(const Zones& zones, const Configuration& closed,
                    std::span<const Zones::Step> path) {
  const auto has_indicator = [&](int device) { return zones.devices[device].data->fpi; };
  std::vector<int> lit;
  Zones::Step last = path.front();
  for (const Zones::Step& step : path) {
    if (!has_indicator(step.device)) continue;
    lit.push_back(step.device);
    last = step;
  }
  // Not back over the last lit indicator, nor beyond one that is not lit.
  return {zones.spread(zones.only(last.zone),
                       [&](int device) {
                         return closed[device] && device != last.device && !has_indicator(device);
                       }),
          std::move(lit)};
}

}  // namespace der::flisr
