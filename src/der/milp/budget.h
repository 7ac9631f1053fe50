#pragma once

#include <algorithm>

#include "base/complex.h"
#include "base/deadline.h"

namespace der::milp {

/// The time of a search, and what each of its steps may take. A search that is itself a step of
/// another one gets its part handed down:
///
///     Budget budget(options.time_limit);
///     budget.step([&] { return search(model, hints, budget.part(0.5)); });
///     if (budget.spare() > 0) …  // there is time for a further one
class Budget {
 public:
  /// So many seconds, but no more than the running calculation has left for a search.
  explicit Budget(double seconds = INF)
      : end_(std::min(seconds, CalculationDeadline::seconds_to_search())), last_(end_) {}

  /// This share of what is left. As long as it finds nothing it may take all of it.
  Budget part(double share) const {
    Budget part = *this;
    part.end_ = Deadline(share * left());
    part.last_ = Deadline(left());
    part.has_found_ = false;
    return part;
  }

  /// There is a result: what follows can only improve it.
  void found() { has_found_ = true; }

  /// What a last step may take, s.
  double left() const { return (has_found_ ? end_ : last_).seconds(); }

  /// What a step may take after which a further one has to fit, s. It may need twice as long as
  /// the longest one so far; by about as much solvers overrun their limit.
  double spare() const { return std::max(0.0, left() - 2 * longest_); }

  /// Runs a step and keeps in mind how long it takes.
  template <class Step>
  auto step(const Step& run) {
    const Watch watch{*this, Deadline::Clock::now()};
    return run();
  }

 private:
  struct Watch {
    ~Watch() {
      const std::chrono::duration<double> taken = Deadline::Clock::now() - begun;
      budget.longest_ = std::max(budget.longest_, taken.count());
    }
    Budget& budget;
    Deadline::Clock::time_point begun;
  };

  Deadline end_, last_;  // with a result, and without one
  bool has_found_ = false;
  double longest_ = 0;  // of its steps, s
};

}  // namespace der::milp
