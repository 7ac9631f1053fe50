#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "der/automation/balanced_load_flow.h"

namespace der::flisr {

/// What a restored feeder must keep.
struct Limits {
  double vmin = 0.92;        ///< pu
  double vmax = 1.08;        ///< pu
  double loading_max = 100;  ///< percent
};

/// How a configuration would do in operation.
struct Check {
  /// A bus or line beyond one of its limits, by the number of that limit.
  struct Excess {
    int limit;
    double by;  ///< per unit
  };

  std::string msg;  ///< why it has no load flow; empty when it has one
  double v_min = 1;
  double v_max = 1;
  double loading = 0;          ///< highest of all lines, percent
  std::vector<Excess> excess;  ///< in ascending order of their limits

  /// By how much a limit is exceeded, 0 when it is kept.
  double excess_at(int limit) const;
};

/// Checks configurations of a feeder by their load flows, each of which is computed only once. The
/// grid and its zones must outlive it unchanged.
class Checks {
 public:
  Checks(const DistGrid& grid, const Zones& zones, const Limits& limits);

  /// The generators of the zones `generating` take part as far as they have supply. The reference
  /// lasts as long as this object.
  const Check& check_config(const Configuration& closed, const ZoneSet& generating);

  /// The voltage of each node, per unit; 0 without supply or load flow.
  std::vector<Complex> voltages(const Configuration& closed, const ZoneSet& generating);

  /// How many load flows were computed.
  std::size_t count() const { return known_.size(); }

 private:
  std::vector<bool> connected(const ZoneSet& energized, const ZoneSet& generating) const;
  void measure(Check& check) const;

  const DistGrid& grid_;
  const Zones& zones_;
  Limits limits_;
  BalancedLoadFlow load_flow_;
  // By the closed switches that have supply, followed by the generators that take part.
  std::unordered_map<std::vector<bool>, Check> known_;
};

}  // namespace der::flisr
