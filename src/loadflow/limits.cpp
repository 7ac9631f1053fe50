#include "loadflow/limits.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

int LimitedRegulator::wanted_limit() const {
  constexpr double output_tolerance = 1e-6;   // Mvar
  constexpr double voltage_tolerance = 1e-6;  // per unit
  if (limit == 0) return excess() <= output_tolerance ? 0 : q > range.Qmax ? 1 : -1;
  return limit * above > voltage_tolerance ? 0 : limit;
}

double LimitedRegulator::excess() const { return std::max({0.0, q - range.Qmax, range.Qmin - q}); }

namespace {

using Regulators = std::vector<LimitedRegulator*>;

bool stands_wrong(const LimitedRegulator* regulator) {
  return regulator->wanted_limit() != regulator->limit;
}

bool has_limit(const LimitedRegulator& regulator, int limit) {
  return std::isfinite(limit > 0 ? regulator.range.Qmax : regulator.range.Qmin);
}

/// The last changes, which may prove too many for the network.
class Changes {
 public:
  void make(const Regulators& wrong) {
    changed_ = wrong;
    former_.clear();
    for (LimitedRegulator* regulator : changed_) {
      former_.push_back(regulator->limit);
      regulator->limit = regulator->wanted_limit();
    }
  }

  /// Takes them back but for the most urgent one. One that was released alone, and can't hold its
  /// voltage against its neighbours, goes on to its other limit. False when nothing is left to try.
  bool reduce() {
    if (changed_.size() < 2) return cross();
    for (std::size_t k = 0; k < changed_.size(); ++k) changed_[k]->limit = former_[k];
    make({*std::ranges::max_element(changed_, {}, &LimitedRegulator::excess)});
    return true;
  }

 private:
  bool cross() {
    if (changed_.empty()) return false;
    const int limit = -std::exchange(former_.front(), 0);
    if (limit == 0 || !has_limit(*changed_.front(), limit)) return false;
    changed_.front()->limit = limit;
    return true;
  }

  Regulators changed_;
  std::vector<int> former_;
};

// Leaves the voltages to those that have no limits.
void hold_all(const Regulators& regulators) {
  for (LimitedRegulator* regulator : regulators) {
    const int limit = regulator->above > 0 ? -1 : 1;
    if (has_limit(*regulator, limit)) regulator->limit = limit;
  }
}

}  // namespace

// Regulators that stand wrong change over, all at once as long as they get fewer. That may lead
// round in circles, or ask for more than the network can carry; then they follow one by one.
bool keep_limits(const Regulators& regulators, const std::function<bool()>& run) {
  constexpr std::size_t patience = 5;
  const std::size_t most_single_changes = 3 * regulators.size();
  std::size_t fewest = regulators.size() + 1;
  std::size_t idle = 0;  // runs since there were fewer than ever
  bool held = false;
  Changes changes;
  while (true) {
    if (!run()) {
      idle = std::max(idle, patience);
      if (changes.reduce()) continue;
      if (held || regulators.empty()) return false;
      held = true;
      hold_all(regulators);
      changes.make({});
      continue;
    }
    Regulators wrong;
    std::ranges::copy_if(regulators, std::back_inserter(wrong), stands_wrong);
    if (wrong.empty()) return true;
    idle = wrong.size() < fewest ? 0 : idle + 1;
    fewest = std::min(fewest, wrong.size());
    if (idle > patience) wrong = {wrong.back()};
    if (idle > patience + most_single_changes) {
      // There is no state in which all agree. At least none ends beyond its limits.
      std::erase_if(wrong, [](const LimitedRegulator* regulator) { return regulator->limit != 0; });
      if (wrong.empty()) return true;
    }
    changes.make(wrong);
  }
}
