#include "der/automation/equivalent.h"

#include <algorithm>

namespace der::flisr {

// Newton's interpolation on evenly spaced points.
Equivalent::Equivalent(double middle, const Powers& powers)
    : middle_(middle), differences_(powers) {
  for (std::size_t order = 1; order < powers.size(); ++order) {
    for (std::size_t k = powers.size() - 1; k >= order; --k) {
      differences_[k] = (differences_[k] - differences_[k - 1]) / static_cast<double>(order);
    }
  }
}

Complex Equivalent::power(double v_pu) const {
  const double last = 2 * reach;
  const double place = std::clamp((v_pu - middle_) / spacing + reach, 0.0, last);
  Complex power = differences_.back();
  for (std::size_t k = differences_.size() - 1; k > 0; --k) {
    power = differences_[k - 1] + power * (place - static_cast<double>(k - 1));
  }
  return power;
}

}  // namespace der::flisr
