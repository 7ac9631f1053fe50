#pragma once

#include <unordered_map>
#include <vector>

#include "der/automation/checks.h"

namespace der::flisr {

/// The grid before a fault. Its configuration is radial.
struct NormalOperation {
  Configuration closed;
  ZoneSet supplied;
  Check check;
  std::vector<Complex> voltages;  ///< of the nodes, per unit
};

/// Where switching has led after a trip.
struct Supply {
  Configuration closed;
  ZoneSet restored;  ///< dark zones that have supply again
};

/// What the trip of one switch leaves, and what restoration can rely on. All of it lies around the
/// part that was cut off: the rest of the grid stays as it is.
class Situation {
 public:
  /// What `zones`, `checks` and `normal` refer to must outlive it unchanged. Generators return with
  /// the supply of their zone if `reconnect_der`.
  Situation(const Zones::Step& trip, const Zones& zones, Checks& checks,
            const NormalOperation& normal, bool reconnect_der);

  const Zones& zones;
  const NormalOperation& normal;
  Configuration closed;      ///< after the trip
  std::vector<int> cut;      ///< zones that the trip cut off, in ascending order
  ZoneSet dark;              ///< these, and what had no supply before and switches join to them
  std::vector<int> devices;  ///< at the dark zones, in ascending order

  bool has_supply(int zone, const Supply& supply) const {
    return !dark[zone] || supply.restored[zone];
  }

  /// Whether the feeder that takes over when a switch closes keeps its limits. One may stay
  /// exceeded as far as it was in normal operation, or is before.
  bool can_carry(int device, const Supply& before, const Supply& after);

  /// The whole grid, without the generators that the trip stopped.
  Check check(const Configuration& now) { return checks_.check_config(now, silent_); }
  std::vector<Complex> voltages(const Configuration& now) { return checks_.voltages(now, silent_); }

 private:
  using Question = std::vector<bool>;

  Question question(int device, const Supply& supply) const;
  Check check_feeder(int device, const Supply& supply);
  const Check& check_before(int device, const Supply& before);
  bool keeps_limits(int device, const Supply& before, const Supply& after);

  Checks& checks_;
  ZoneSet silent_;  // zones whose generators take no part

  // Many faults behind one switch lead to the same questions.
  std::unordered_map<Question, bool> verdicts_;
  std::unordered_map<Question, Check> checks_before_;
};

}  // namespace der::flisr
