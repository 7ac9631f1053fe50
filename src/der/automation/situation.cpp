#include "der/automation/situation.h"

#include <algorithm>

namespace der::flisr {
namespace {

Configuration without(Configuration closed, int device) {
  closed[device] = false;
  return closed;
}

void sort_once(std::vector<int>& numbers) {
  std::sort(numbers.begin(), numbers.end());
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
}

// The zones cut off, and those without supply before that switches join to them.
ZoneSet dark_zones(const Zones& zones, const ZoneSet& cut, const ZoneSet& supplied_before) {
  const auto is_dark = [&](int zone) { return cut[zone] || !supplied_before[zone]; };
  return zones.spread(cut, [&](int device) {
    return is_dark(zones.devices[device].a) && is_dark(zones.devices[device].b);
  });
}

}  // namespace

Situation::Situation(const Zones::Step& trip, const Zones& all_zones, Checks& checks,
                     const NormalOperation& before, bool reconnect_der)
    : zones(all_zones),
      normal(before),
      closed(without(before.closed, trip.device)),
      cut(zones.reach(trip.zone, closed).members()),
      dark(dark_zones(zones, zones.reach(trip.zone, closed), before.supplied)),
      checks_(checks),
      silent_(reconnect_der ? zones.none() : dark) {
  for (const int zone : dark.members()) {
    devices.insert(devices.end(), zones.devices_at(zone).begin(), zones.devices_at(zone).end());
  }
  sort_once(cut);
  sort_once(devices);  // one between two dark zones was found at both
}

bool Situation::can_carry(int device, const Supply& before, const Supply& after) {
  const auto [verdict, is_new] = verdicts_.try_emplace(question(device, after));
  if (is_new) verdict->second = keeps_limits(device, before, after);
  return verdict->second;
}

// All that the state of a switch's feeder depends on: the closed switches at dark zones with
// supply. The switch itself tells which feeder is meant.
Situation::Question Situation::question(int device, const Supply& supply) const {
  Question bits;
  for (const int other : devices) {
    const Zones::Device& ends = zones.devices[other];
    const bool is_live = supply.restored[ends.a] || supply.restored[ends.b];
    bits.push_back(is_live && supply.closed[other]);
    bits.push_back(other == device);
  }
  return bits;
}

bool Situation::keeps_limits(int device, const Supply& before, const Supply& after) {
  constexpr double same = 1e-6;  // pu, above what separates two load flows of one state
  const Check check = check_feeder(device, after);
  if (!check.msg.empty()) return false;
  return std::all_of(check.excess.begin(), check.excess.end(), [&](const Check::Excess& excess) {
    return excess.by <= same + normal.check.excess_at(excess.limit) ||
           excess.by <= same + check_before(device, before).excess_at(excess.limit);
  });
}

const Check& Situation::check_before(int device, const Supply& before) {
  const auto [known, is_new] = checks_before_.try_emplace(question(device, before));
  if (is_new) known->second = check_feeder(device, before);
  return known->second;
}

// Looks from the end of the switch that has supply. The source lies on no feeder, so that the other
// end counts there.
Check Situation::check_feeder(int device, const Supply& supply) {
  constexpr int substation = 0;  // whose breaker feeds all feeders
  if (device == substation) return check(supply.closed);
  const int source = zones.devices[substation].edge->b;
  const GEdge& edge = *zones.devices[device].edge;
  const bool from_a = edge.a != source && has_supply(zones.of_node[edge.a], supply);
  return checks_.check_feeder(from_a ? edge.a : edge.b, supply.closed, silent_);
}

}  // namespace der::flisr
