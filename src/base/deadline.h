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

  /// What is left; 0 when the moment has passed.
  double seconds() const {
    return std::max(0.0, std::chrono::duration<double>(moment_ - Clock::now()).count());
  }

  /// What is left, rounded up; 0 when the moment has passed. At most a day, so that it fits an int.
  int milliseconds() const {
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(moment_ - Clock::now()).count();
    return static_cast<int>(std::clamp<std::int64_t>(left, 0, 86'400'000));
  }

 private:
  Clock::time_point moment_;
};

/// By when the calculation of this thread has to be done, so that a search can end with the best it
/// has found instead of being stopped. A calculation that starts threads hands it on to them.
class CalculationDeadline {
 public:
  /// Never, unless one of these objects lives in this thread.
  static const Deadline& current() { return present(); }

  /// What is left for a search, s. The rest of the calculation needs some time after it.
  static double seconds_to_search() { return current().seconds() - 1.5; }

  explicit CalculationDeadline(const Deadline& deadline) : former_(present()) {
    present() = deadline;
  }
  CalculationDeadline(const CalculationDeadline&) = delete;
  CalculationDeadline& operator=(const CalculationDeadline&) = delete;
  ~CalculationDeadline() { present() = former_; }

 private:
  static Deadline& present() {
    thread_local Deadline deadline = Deadline::never();
    return deadline;
  }

  Deadline former_;
};
