#pragma once

#include <limits>
#include <utility>
#include <vector>

namespace der {

/// A value over time that changes in steps, read from early to late.
template <class T>
class Schedule {
 public:
  struct Step {
    double t0;  ///< s, from which the value holds
    T value;
  };

  Schedule(T constant) : value_(std::move(constant)) {}

  /// Of the steps that have begun, the last in the list counts. So one that begins no earlier than
  /// any behind it never acts, and the others follow each other in time.
  Schedule(T before, const std::vector<Step>& steps) : value_(std::move(before)) {
    double next = std::numeric_limits<double>::infinity();
    for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
      if (!(step->t0 < next)) continue;
      next = step->t0;
      coming_.push_back(*step);
    }
  }

  /// The value at a time that is not before that of the last call.
  const T& at(double t) {
    while (!coming_.empty() && coming_.back().t0 <= t) {
      value_ = std::move(coming_.back().value);
      coming_.pop_back();
    }
    return value_;
  }

 private:
  T value_;
  std::vector<Step> coming_;  // the next one last
};

}  // namespace der
