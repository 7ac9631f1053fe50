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
  Configuration closed;
  /// When each zone had supply again, s; 0 for one that kept it, absent for one without.
  std::vector<std::optional<double>> supplied_at;
  std::vector<Event> log;
  std::vector<Operation> ops;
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
double restore(const Situation& situation, const Phase& phase, Course& course);

}  // namespace der::flisr
