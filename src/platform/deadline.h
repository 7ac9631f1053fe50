#pragma once

#include <algorithm>
#include <chrono>

/// The moment by which something has to be done. Not moved by changes of the wall clock.
class Deadline {
 public:
  using Clock = std::chrono::steady_clock;

  explicit Deadline(double seconds)
      : moment_(Clock::now() + std::chrono::milliseconds(static_cast<std::int64_t>(
                                   std::clamp(seconds, 0.0, 1e9) * 1000))) {}
  static Deadline never() { return Deadline(1e9); }

  Clock::time_point moment() const { return moment_; }
  bool passed() const { return Clock::now() >= moment_; }

  /// What is left, rounded up; 0 when the moment has passed. At most a day, so that it fits an int.
  int milliseconds() const {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(moment_ - Clock::now()).count();
    return static_cast<int>(std::clamp<std::int64_t>(left, 0, 86'400'000));
  }

 private:
  Clock::time_point moment_;
};
