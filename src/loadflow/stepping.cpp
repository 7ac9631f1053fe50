#include "loadflow/stepping.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/numbers.h"
#include "base/texts.h"
#include "circuit/equipment.h"

SteppedRegulator::Move SteppedRegulator::move() const {
  if (!automatic) return {};
  constexpr double rounding = 1e-9;
  const bool low = v < lo() - rounding;
  const bool high = v > hi() + rounding;
  if (!low && !high) return {};
  const double gap = low ? lo() - v : v - hi();
  const int step = low ? effect : -effect;
  return {pos != (step > 0 ? pmax : pmin) ? step : 0, gap};
}

bool SteppedRegulator::is_stuck() const {
  const Move wanted = move();
  return wanted.step == 0 && wanted.gap > 0;
}

bool SteppedRegulator::raise() {
  if (!automatic) return false;
  const int highest = effect > 0 ? pmax : pmin;
  return std::exchange(pos, highest) != highest;
}

void warn_of_collapse(const SteppedRegulator& regulator) {
  if (regulator.stay != SteppedRegulator::Stay::would_collapse || regulator.move().gap == 0) return;
  regulator.d->network.warnings.push_back(texts::format(
      "%s : tension %s pu hors de la bande [%s ; %s] pu, cran %d gardé : un cran de plus, et le "
      "réseau ne porterait plus ses charges",
      {regulator.name, numbers::fixed(regulator.v, 3), numbers::fixed(regulator.lo(), 3),
       numbers::fixed(regulator.hi(), 3), regulator.pos}));
}

bool asks_to_regulate(const Dipole& dipole, std::string_view key) {
  const std::string mode = equipment::trimmed_word(dipole, key);
  equipment::warn_unknown(dipole, key, mode, {"fixed", "voltage", "auto", "v"});
  return mode == "voltage" || mode == "auto" || mode == "v";
}

namespace {

using Regulators = std::vector<SteppedRegulator*>;
using Stay = SteppedRegulator::Stay;

Regulators next_to_move(const Regulators& regulators, const Influence* influence) {
  Regulators willing;
  std::vector<Influence::Wish> wishes;
  for (SteppedRegulator* regulator : regulators) {
    const SteppedRegulator::Move move = regulator->move();
    if (move.step == 0 || regulator->stay != Stay::no) continue;
    willing.push_back(regulator);
    wishes.push_back({regulator->node.value_or(0), move.gap});
  }
  if (willing.empty()) return {};
  if (!influence) {
    const auto farthest = std::ranges::max_element(wishes, {}, &Influence::Wish::urgency);
    return {willing[farthest - wishes.begin()]};
  }
  Regulators chosen;
  for (const std::size_t k : influence->most_urgent(wishes)) chosen.push_back(willing[k]);
  return chosen;
}

std::vector<int> positions(const Regulators& regulators) {
  std::vector<int> all;
  for (const SteppedRegulator* regulator : regulators) all.push_back(regulator->pos);
  return all;
}

void adjust(SteppedRegulator::Stride& stride, int direction) {
  constexpr int single_steps = 32;  // more than usual equipment has
  if (direction != stride.direction) {
    stride = {direction, 0, std::max(1, stride.length / 2)};
  } else if (++stride.moves > single_steps) {
    stride.length = std::min(stride.length, 1 << 29) * 2;
  }
}

int next_position(const SteppedRegulator& regulator, int from) {
  const std::int64_t next =
      from + std::int64_t{regulator.stride.direction} * regulator.stride.length;
  return static_cast<int>(std::clamp<std::int64_t>(next, regulator.pmin, regulator.pmax));
}

/// Moves regulators, but never back to positions already computed: those that would lead there stay
/// where they are for good. False when nothing is left to move.
class Mover {
 public:
  Mover(const Regulators& regulators, const Influence* influence)
      : regulators_(regulators), influence_(influence) {
    for (const SteppedRegulator* regulator : regulators) {
      constexpr std::int64_t most = 64;  // enough to cross any range in growing strides
      moves_left_ += 4 * std::min(most, std::int64_t{regulator->pmax} - regulator->pmin);
    }
  }

  bool move() {
    last_ = positions(regulators_);
    computed_[last_] = Stay::pumps;
    while (true) {
      const Regulators movers = next_to_move(regulators_, influence_);
      if (movers.empty()) return false;
      if (--moves_left_ >= 0 && move(movers)) return true;
      for (SteppedRegulator* mover : movers) {
        if (mover->stay == Stay::no) mover->stay = Stay::pumps;
      }
    }
  }

  /// Takes back a move to positions with which the network can't carry its loads. From then on one
  /// moves at a time, so that only those stay for good that would lead there.
  void take_back() {
    computed_[positions(regulators_)] = Stay::would_collapse;
    for (std::size_t k = 0; k < regulators_.size(); ++k) regulators_[k]->pos = last_[k];
    influence_ = nullptr;
  }

 private:
  bool move(const Regulators& movers) {
    const std::vector<int> former = positions(movers);
    for (SteppedRegulator* mover : movers) adjust(mover->stride, mover->move().step);
    for (bool shorter = true; shorter;) {
      for (std::size_t k = 0; k < movers.size(); ++k) {
        movers[k]->pos = next_position(*movers[k], former[k]);
      }
      if (!computed_.contains(positions(regulators_))) return true;
      shorter = false;
      for (SteppedRegulator* mover : movers) {
        shorter = shorter || mover->stride.length > 1;
        mover->stride.length = std::max(1, mover->stride.length / 2);
      }
    }
    const Stay stay = computed_.at(positions(regulators_));
    for (std::size_t k = 0; k < movers.size(); ++k) {
      movers[k]->pos = former[k];
      movers[k]->stay = stay;
    }
    return false;
  }

  const Regulators& regulators_;
  const Influence* influence_;
  std::vector<int> last_;                      ///< positions before the last move
  std::map<std::vector<int>, Stay> computed_;  ///< positions, and why not to go there again
  std::int64_t moves_left_ = 4;
};

}  // namespace

bool regulate(const std::vector<SteppedRegulator*>& regulators, const std::function<bool()>& run,
              const Influence* influence) {
  if (!run()) return false;
  Mover mover(regulators, influence);
  while (mover.move()) {
    if (run()) continue;
    mover.take_back();
    if (!run()) return false;
  }
  return true;
}
