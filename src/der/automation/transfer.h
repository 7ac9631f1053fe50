#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "der/automation/checks.h"

namespace der::flisr {

/// What restoration can rely on after a trip.
struct Situation {
  const Zones& zones;
  Checks& checks;
  ZoneSet cut;          ///< zones that the trip cut off
  ZoneSet generating;   ///< zones whose generators take part
  const Check& normal;  ///< of the configuration before the fault
};

/// Gives supply to a dead part, or to as much of it as the feeder can carry.
struct Transfer {
  int device;               ///< to close
  std::vector<int> opened;  ///< before that, so that the rest stays dead
  ZoneSet supplied;
  const Check* check;    ///< of the configuration that results
  double customers = 0;  ///< among those that the trip cut off
  double kw = 0;

  bool has_gain() const { return customers > 0 || kw > 0; }
  std::pair<double, double> gain() const { return {customers, kw}; }
};

/// Searches for transfers with the switches that can be operated.
class TransferSearch {
 public:
  /// The zones `isolated` stay dead.
  TransferSearch(const Situation& situation, const std::vector<bool>& operable,
                 const ZoneSet& isolated)
      : situation_(situation), zones_(situation.zones), operable_(operable), isolated_(isolated) {}

  /// The transfer with the largest gain in customers, then in kW, the first of equal ones. When
  /// none has any: the first step towards load that was cut off, over parts without load.
  std::optional<Transfer> next(const Configuration& closed) const;

 private:
  /// A configuration on the way.
  struct State {
    Configuration closed;
    ZoneSet energized;
    const Check* check;
  };

  State state(const Configuration& closed) const;
  std::vector<Transfer> all(const State& state) const;
  std::optional<Transfer> over(int device, const State& state) const;
  std::optional<Transfer> partial(int device, int dead, const State& state) const;
  std::optional<Transfer> attempt(int device, const ZoneSet& supplied, const State& state) const;
  bool is_acceptable(const Check& check, const Check& before) const;
  std::optional<Transfer> passage(const State& state, const std::vector<Transfer>& steps) const;

  const Situation& situation_;
  const Zones& zones_;
  const std::vector<bool>& operable_;
  const ZoneSet& isolated_;
};

}  // namespace der::flisr
