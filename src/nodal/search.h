#pragma once

#include <functional>
#include <optional>
#include <string>

#include "nodal/method.h"

/// What came of the search for the voltages at which the scheduled powers flow.
struct Search {
  int corrections = 0;
  std::string failure;  ///< empty when they were found

  bool found() const { return failure.empty(); }
};

struct SearchOptions {
  /// Largest power mismatch, per unit, or of the largest power in a smaller network.
  double precision = 1e-6;
  std::optional<int> max_corrections;  ///< the method's own number when absent
  /// Called whenever the voltages have changed, for powers that follow them by no simple law: it
  /// schedules what holds near the present ones.
  std::function<void(Equations&)> reschedule;
};

/// Corrects the free voltages until the powers balance at every node.
Search search(Equations& equations, Method& method, const SearchOptions& options);
