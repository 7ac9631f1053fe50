#pragma once

#include <vector>

#include "der/dynamics/linear_network.h"

namespace der::rms {

/// A voltage source behind an impedance that delivers no more than its limit: the current that
/// voltage and impedance give, shortened.
struct LimitedSource {
  int port;        ///< of its bus
  Complex y;       ///< admittance behind which it stands
  double limit;    ///< largest current
  Complex free;    ///< current while no source is shortened
  Complex wanted;  ///< current before it is shortened

  bool is_short() const { return std::norm(wanted) > limit * limit; }
  /// What the limit takes away.
  Complex excess() const {
    return is_short() ? wanted * (1 - limit / std::sqrt(std::norm(wanted))) : 0;
  }
};

/// Finds what the sources want at the voltages to which their shortened currents lead, from the
/// values that `wanted` has. The network holds the admittances of all sources.
void settle(std::vector<LimitedSource>& sources, LinearNetwork& network);

}  // namespace der::rms
