#pragma once

#include <optional>
#include <string>
#include <vector>

#include "der/automation/transfer.h"

namespace der::flisr {

/// What happened when, in seconds after the fault.
struct Event {
  double t;
  std::string text;
};

struct Operation {
  double t;
  int device;
  bool closing;
};

/// How it goes on after a trip.
struct Course {
  Supply supply;
  /// When each zone that the trip cut off had supply again, s.
  std::vector<std::optional<double>> supplied_at;
  std::vector<Operation> ops;
  bool is_told = true;  ///< in the log
  std::vector<Event> log;

  /// `text` makes the line, which takes longer than what it tells.
  template <class Text>
  void tell(double t, Text text) {
    if (is_told) log.push_back({t, text()});
  }
};

/// Switching by the same hands.
struct Phase {
  std::string word;            ///< for the log: "manuelle"
  std::vector<bool> operable;  ///< switches
  ZoneSet isolated;            ///< zones that stay dead
  double start;                ///< s
  double per_operation;        ///< s
};

/// Cuts the isolated zones off, then gives supply back step by step. Returns the time of the last
/// operation.
double restore(Situation& situation, const Phase& phase, Course& course);

}  // namespace der::flisr
