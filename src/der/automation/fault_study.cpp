#include "der/automation/fault_study.h"

#include <algorithm>
#include <cassert>
#include <span>

#include "base/error.h"
#include "der/automation/replay.h"

namespace der::flisr {
namespace {

/// The last part of a way from the source: from the last switch that `protects` on.
template <class Protects>
std::span<const Zones::Step> from_last(std::span<const Zones::Step> path, const Zones& zones,
                                       Protects protects) {
  const auto last = std::find_if(path.rbegin(), path.rend(), [&](const Zones::Step& step) {
    return protects(*zones.devices[step.device].data);
  });
  assert(last != path.rend() && "the substation breaker protects every zone");
  return {last.base() - 1, path.end()};
}

}  // namespace

FaultStudy::FaultStudy(const DistGrid& grid, const FlisrParams& params)
    : grid_(grid),
      params_(params),
      zones_(grid),
      checks_(grid, zones_, params.limits),
      normal_(zones_, checks_) {}

Scenario FaultStudy::simulate_fault(const Fault& fault) {
  if (!is_supplied(fault.zone)) {
    throw refusal("le défaut est placé dans une partie non alimentée du réseau");
  }
  return play(fault, params_, true);
}

Toll FaultStudy::toll(int zone) {
  FlisrParams params = params_;
  params.automation = params_.automation && has_automation(zone);
  const Scenario scenario = play({.zone = zone}, params, false);
  return {scenario.tripped, indices(scenario.t_auto), indices(scenario.t_manual)};
}

// Whether the control room sees or operates anything on the feeder. The substation has its own.
bool FaultStudy::has_automation(int zone) {
  const std::vector<Zones::Step> path = zones_.path_to(zone, normal_.closed);
  const auto is_breaker = [](const Switch& device) { return device.recloses(); };
  const Situation& feeder = after_trip(from_last(path, zones_, is_breaker).front());
  return std::ranges::any_of(feeder.devices, [&](int device) {
    const Switch& data = *zones_.devices[device].data;
    return device > 0 && (data.remote || data.fpi);
  });
}

Scenario FaultStudy::play(const Fault& fault, const FlisrParams& params, bool is_told) {
  const std::vector<Zones::Step> whole = zones_.path_to(fault.zone, normal_.closed);
  const std::span<const Zones::Step> path = from_last(
      whole, zones_, [](const Switch& device) { return device.recloses() || device.is_fuse(); });
  return replay(fault, params, path, after_trip(path.front()), is_told);
}

Situation& FaultStudy::after_trip(const Zones::Step& trip) {
  return situations_.try_emplace(trip.device, trip, zones_, checks_, normal_, params_.reconnect_der)
      .first->second;
}

Indices FaultStudy::indices(const Interruptions& interruptions) const {
  Indices indices;
  for (const auto& [zone, t] : interruptions) {
    indices.ENS += zones_.p_kw[zone] * t / 3600;
    if (t > params_.momentary_s) {
      indices.CI += zones_.customers[zone];
      indices.CMI += zones_.customers[zone] * t / 60;
    } else if (t > 0) {
      indices.CI_mom += zones_.customers[zone];
    }
  }
  return indices;
}

}  // namespace der::flisr
