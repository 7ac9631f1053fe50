#pragma once

#include <string>
#include <vector>

#include "der/automation/grid.h"

namespace der::flisr {

/// The closed switches, by their number.
using Configuration = std::vector<bool>;
/// Some of the zones, by their number.
using ZoneSet = std::vector<bool>;

/// The zones of a feeder: the parts that no switch divides, so that each is supplied or cut off as
/// a whole. They are numbered in the order of their first nodes; the network above the feeder is
/// zone 0. The grid must outlive them
/// unchanged.
class Zones {
 public:
  /// A switch between two zones. Switches are numbered in the order of the edges; the substation
  /// breaker is number 0.
  struct Device {
    const Switch* data;
    int a;  ///< zones at its ends
    int b;

    int other(int zone) const { return zone == a ? b : a; }
  };
  /// One switch on the way from the source to a zone.
  struct Step {
    int device;
    int zone;  ///< behind it
  };

  explicit Zones(const DistGrid& grid);

  std::vector<int> of_node;
  std::vector<double> customers;    ///< of each zone
  std::vector<double> p_kw;         ///< drawn by its loads
  std::vector<std::string> labels;  ///< its first nodes in braces, or its first sections
  std::vector<Device> devices;

  int count() const { return static_cast<int>(customers.size()); }
  ZoneSet none() const { return ZoneSet(customers.size()); }
  ZoneSet only(int zone) const;

  /// The zones joined to those of `zones` by switches that `crosses` accepts by their number.
  template <class Crosses>
  ZoneSet spread(ZoneSet zones, Crosses crosses) const;
  ZoneSet reach(int zone, const Configuration& closed) const {
    return spread(only(zone), [&](int device) { return closed[device]; });
  }
  ZoneSet energized(const Configuration& closed) const {
    return reach(of_node[DistGrid::SRC], closed);
  }

  Configuration normal_closed() const;

  /// The closed switches from the source to a zone; empty when none lead there.
  std::vector<Step> path_to(int zone, const Configuration& closed) const;

 private:
  std::vector<std::vector<int>> devices_at_;
};

template <class Crosses>
ZoneSet Zones::spread(ZoneSet zones, Crosses crosses) const {
  std::vector<int> pending;
  for (int zone = 0; zone < count(); ++zone) {
    if (zones[zone]) pending.push_back(zone);
  }
  while (!pending.empty()) {
    const int zone = pending.back();
    pending.pop_back();
    for (const int device : devices_at_[zone]) {
      const int far = devices[device].other(zone);
      if (zones[far] || !crosses(device)) continue;
      zones[far] = true;
      pending.push_back(far);
    }
  }
  return zones;
}

}  // namespace der::flisr
