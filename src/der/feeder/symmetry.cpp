#include "der/feeder/symmetry.h"

#include <algorithm>

namespace der {
namespace {

constexpr PhaseMask all_phases = {true, true, true};

// True when each phase does to the next what that one does to the third.
bool is_cyclic(const PhaseMatrix& m) {
  for (int row = 1; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      if (m(row, column) != m(0, (column + 3 - row) % 3)) return false;
    }
  }
  return true;
}

bool is_balanced(const Line& line) { return is_cyclic(line.z) && (!line.y || is_cyclic(*line.y)); }

// A load names each of its phases, or pairs, once.
bool is_balanced(const Load& load) {
  return load.s.size() == 3 && std::ranges::all_of(load.s, [&](const auto& part) {
           return part.second == load.s.begin()->second;
         });
}

bool is_balanced(const DER& unit) { return mask_of(unit.phases) == all_phases; }

template <class Records>
bool are_balanced(const Records& records) {
  return std::ranges::all_of(records, [](const auto& record) { return is_balanced(record); });
}

}  // namespace

bool is_balanced(const Feeder& feeder, const FeederTree& tree) {
  return std::ranges::all_of(tree.phases, [](const auto& bus) { return bus == all_phases; }) &&
         are_balanced(feeder.loads) && are_balanced(feeder.ders) && are_balanced(feeder.lines) &&
         is_cyclic(feeder.z_source.value_or(PhaseMatrix()));
}

}  // namespace der
