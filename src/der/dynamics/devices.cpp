#include "der/dynamics/devices.h"

#include <algorithm>
#include <numeric>

namespace der::rms {

std::vector<int> Devices::places_by_kind() const {
  std::vector<int> places(order_.size());
  std::iota(places.begin(), places.end(), 0);
  std::stable_sort(places.begin(), places.end(),
                   [this](int a, int b) { return order_[a].index() < order_[b].index(); });
  return places;
}

}  // namespace der::rms
