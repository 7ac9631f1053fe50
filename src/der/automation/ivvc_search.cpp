#include "der/automation/ivvc_search.h"

#include <cmath>
#include <cstdlib>
#include <numeric>
#include <utility>

namespace der::ivvc {

Search::Search(Evaluator& evaluator, const std::vector<CapBank>& caps, const IVVCParams& params,
               const Setting& former, const std::vector<double>& q_max)
    : evaluator_(evaluator),
      caps_(caps),
      params_(params),
      former_(former),
      q_max_(q_max),
      best_(former),
      result_(evaluator.run(former)),
      value_(evaluator.cost(result_)),
      charge_(params.op_penalty * std::abs(evaluator.objective(result_))) {
  for (int pass = 0; pass < params.passes; ++pass) {
    const double before = value_;
    move_tap();
    for (std::size_t bank = 0; bank < caps_.size(); ++bank) switch_bank(bank);
    for (std::size_t unit = 0; unit < q_max_.size(); ++unit) set_reactive_power(unit);
    if (value_ == before) break;
  }
}

bool Search::attempt(const Setting& setting) {
  LoadFlowResult result = evaluator_.run(setting);
  const double found = value(setting, result);
  if (!(found < value_ - 1e-6)) return false;
  best_ = setting;
  result_ = std::move(result);
  value_ = found;
  return true;
}

double Search::value(const Setting& setting, const LoadFlowResult& result) const {
  int operations = std::abs(setting.tap - former_.tap);
  for (std::size_t k = 0; k < caps_.size(); ++k) {
    operations += std::abs(setting.steps[k] - former_.steps[k]);
  }
  return evaluator_.cost(result) + charge_ * operations;
}

void Search::move_tap() {
  Setting trial = best_;
  for (bool moved = true; moved;) {
    moved = false;
    const int start = best_.tap;
    for (const int tap : {start - 2, start - 1, start + 1, start + 2}) {
      if (tap < params_.tap_min || tap > params_.tap_max) continue;
      trial.tap = tap;
      moved |= attempt(trial);
    }
  }
}

// A step also moves the voltage, which may only suit together with the next tap.
void Search::switch_bank(std::size_t bank) {
  const int start = best_.tap;
  Setting trial = best_;
  for (int step = 0; step <= caps_[bank].n_steps; ++step) {
    trial.steps[bank] = step;
    for (trial.tap = start - 1; trial.tap <= start + 1; ++trial.tap) {
      const bool is_new = trial.tap != best_.tap || step != best_.steps[bank];
      if (is_new && trial.tap >= params_.tap_min && trial.tap <= params_.tap_max) attempt(trial);
    }
  }
}

// Golden-section search over what the unit can absorb and supply.
void Search::set_reactive_power(std::size_t unit) {
  constexpr double golden = 0.6180339887498949;
  double low = -q_max_[unit];
  double high = q_max_[unit];
  if (high <= 1e-6) return;
  Setting trial = best_;
  const auto value_at = [&](double q) {
    trial.q[unit] = q;
    return value(trial, evaluator_.run(trial));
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
  trial.q[unit] = std::midpoint(low, high);
  attempt(trial);
}

}  // namespace der::ivvc
