#include "der/automation/ivvc_search.h"

#include <cmath>
#include <cstdlib>
#include <numeric>
#include <set>
#include <string_view>
#include <tuple>
#include <utility>

namespace der::ivvc {
namespace {

class Search {
 public:
  Search(Evaluator& evaluator, const std::vector<CapBank>& caps, const IVVCParams& params)
      : evaluator_(evaluator), caps_(caps), params_(params), former_(evaluator.setting()) {}

  void run(const std::vector<ReactiveRange>& ranges);

 private:
  double value();
  bool improves();
  void move_tap();
  void switch_bank(std::size_t bank);
  void set_steps(std::size_t bank, int steps);
  void set_reactive_power(std::size_t unit, const ReactiveRange& range);

  Evaluator& evaluator_;
  const std::vector<CapBank>& caps_;
  const IVVCParams& params_;
  const Setting former_;
  int bank_operations_ = 0;  // of the present setting
  double charge_ = 0;        // for each operation
  double best_ = 0;          // value of the best setting
  // What tells banks apart: their bus and size, their present steps and the former ones.
  using Likeness = std::tuple<std::string_view, double, int, int, int>;
  std::set<Likeness> in_vain_;  // tried since the last improvement
};

void Search::run(const std::vector<ReactiveRange>& ranges) {
  best_ = value();
  charge_ = params_.op_penalty * std::abs(evaluator_.objective());
  for (int pass = 0; pass < params_.passes; ++pass) {
    const double before = best_;
    move_tap();
    for (std::size_t bank = 0; bank < caps_.size(); ++bank) switch_bank(bank);
    for (std::size_t unit = 0; unit < ranges.size(); ++unit) {
      set_reactive_power(unit, ranges[unit]);
    }
    if (best_ == before) break;
  }
}

// Of the present setting.
double Search::value() {
  evaluator_.run();
  const int tap_operations = std::abs(evaluator_.setting().tap - former_.tap);
  return evaluator_.cost() + charge_ * (tap_operations + bank_operations_);
}

// True when the present setting is better than all before.
bool Search::improves() {
  const double found = value();
  if (!(found < best_ - 1e-6)) return false;
  best_ = found;
  in_vain_.clear();
  return true;
}

void Search::move_tap() {
  int best = evaluator_.setting().tap;
  for (bool moved = true; moved;) {
    moved = false;
    const int start = best;
    for (const int tap : {start - 2, start - 1, start + 1, start + 2}) {
      if (tap < params_.tap_min || tap > params_.tap_max) continue;
      evaluator_.set_tap(tap);
      if (!improves()) continue;
      best = tap;
      moved = true;
    }
  }
  evaluator_.set_tap(best);
}

// A step also moves the voltage, which may only suit together with the next tap.
void Search::switch_bank(std::size_t bank) {
  int best_tap = evaluator_.setting().tap;
  int best_steps = evaluator_.setting().steps[bank];
  const Likeness likeness = {caps_[bank].bus, caps_[bank].q_step_kvar, caps_[bank].n_steps,
                             best_steps, former_.steps[bank]};
  if (in_vain_.contains(likeness)) return;
  const double before = best_;
  const int start = best_tap;
  for (int steps = 0; steps <= caps_[bank].n_steps; ++steps) {
    set_steps(bank, steps);
    for (int tap = start - 1; tap <= start + 1; ++tap) {
      const bool is_new = tap != best_tap || steps != best_steps;
      if (!is_new || tap < params_.tap_min || tap > params_.tap_max) continue;
      evaluator_.set_tap(tap);
      if (!improves()) continue;
      best_tap = tap;
      best_steps = steps;
    }
  }
  evaluator_.set_tap(best_tap);
  set_steps(bank, best_steps);
  if (best_ == before) in_vain_.insert(likeness);
}

void Search::set_steps(std::size_t bank, int steps) {
  const auto operations = [&] {
    return std::abs(evaluator_.setting().steps[bank] - former_.steps[bank]);
  };
  bank_operations_ -= operations();
  evaluator_.set_steps(bank, steps);
  bank_operations_ += operations();
}

// Golden-section search over what the unit can absorb and supply.
void Search::set_reactive_power(std::size_t unit, const ReactiveRange& range) {
  constexpr double golden = 0.6180339887498949;
  auto [low, high] = range;
  if (high - low <= 2e-6) return;
  const double former = evaluator_.setting().q[unit];
  const auto value_at = [&](double q) {
    evaluator_.set_reactive_power(unit, q);
    return value();
  };
  double a = high - golden * (high - low);
  double b = low + golden * (high - low);
  double value_a = value_at(a);
  double value_b = value_at(b);
  for (int k = 0; k < 12; ++k) {
    if (value_a < value_b) {
      high = std::exchange(b, a);
      value_b = value_a;
      a = high - golden * (high - low);
      value_a = value_at(a);
    } else {
      low = std::exchange(a, b);
      value_a = value_b;
      b = low + golden * (high - low);
      value_b = value_at(b);
    }
  }
  evaluator_.set_reactive_power(unit, std::midpoint(low, high));
  if (!improves()) evaluator_.set_reactive_power(unit, former);
}

}  // namespace

void search_setting(Evaluator& evaluator, const std::vector<CapBank>& caps,
                    const IVVCParams& params, const std::vector<ReactiveRange>& ranges) {
  Search(evaluator, caps, params).run(ranges);
}

}  // namespace der::ivvc
