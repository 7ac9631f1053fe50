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

/// How long a zone is without supply after a fault, s.
struct Outage {
  double ended = 0;                 ///< earlier interruptions together
  std::optional<double> since = 0;  ///< the present one, after the fault; none with supply

  void end(double t) {
    if (since) ended += t - *since;
    since.reset();
  }
};

/// How it goes on after a trip.
struct Course {
  Supply supply;
  std::vector<Outage> outages;  ///< of the zones that the trip cut off
  std::vector<Operation> ops;   ///< the trip, then those from the control room
  bool is_told = true;          ///< in the log
  std::vector<Event> log;

  /// `text` makes the line, which takes longer than what it tells.
  template <class Text>
  void tell(double t, Text text) {
    if (is_told) log.push_back({t, text()});
  }
};

/// What the crew makes of the control room's operations.
enum class Start {
  as_it_stands,    ///< keeps the ties that it can use
  back_to_normal,  ///< undoes them as far as it can
  ties_last,       ///< and closes the switches first that are closed in normal operation
};

/// Switching by the same hands.
struct Phase {
  bool is_remote;              ///< from the control room, else by the crew
  std::vector<bool> operable;  ///< switches
  ZoneSet isolated;            ///< zones that stay dead
  double start;                ///< s
  double per_operation;        ///< s
  Start from = Start::as_it_stands;
  double per_remote_operation = 0;  ///< s, where the crew is at work
};

/// Cuts the isolated zones off, then gives supply back step by step. The crew only opens switches
/// to what gets supply. Returns the time of the last operation.
double restore(Situation& situation, const Phase& phase, Course& course);

/// Opens the other switches over which a tie could bring voltage to the isolated zones.
void secure(Situation& situation, const Phase& phase, Course& course);

}  // namespace der::flisr
