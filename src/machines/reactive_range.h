#pragma once

#include <algorithm>

/// Reactive power that equipment can supply, Mvar unless said otherwise.
struct ReactiveRange {
  double Qmin, Qmax;

  /// What the equipment can supply of a power. The upper limit counts where they cross.
  double within(double Q) const { return std::min(std::max(Q, Qmin), Qmax); }
};
