#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "base/error.h"
#include "der/feeder/phases.h"

namespace der {

/// A feeder that has no load flow; the text is for the user.
class LoadFlowError : public Error {
 public:
  explicit LoadFlowError(const std::string& text)
      : Error(ErrorKind::runtime, "LoadFlowError", text) {}
};

/// How far a voltage may pass a limit by rounding, pu.
inline constexpr double v_tolerance = 1e-9;

/// What the places in the lists of a result are called. Names need not differ.
struct FeederNames {
  std::vector<std::string> buses;
  std::vector<std::string> branches;  ///< an unnamed one is named after its two buses
  std::vector<std::string> units;
};

/// The state of a feeder. Buses and units stand in their order in the feeder; branches are the
/// lines, then the transformers. Powers are in kVA.
struct LoadFlowResult {
  /// A voltage of one phase of one bus.
  struct Extreme {
    double value;     ///< pu
    std::size_t bus;  ///< its place
    char phase;
  };

  std::shared_ptr<const FeederNames> names;  ///< the same for all load flows of a feeder
  std::vector<PhaseVector> V;                ///< V, between phase and neutral
  std::vector<std::array<double, 3>> v_pu;   ///< NaN for a phase that the bus lacks
  std::vector<PhaseVector> I_branch;         ///< A, away from the source; a transformer's secondary
  std::vector<PhaseVector> S_from;           ///< what enters each branch at the source's side
  std::vector<Complex> loss_branch;          ///< without the power of the line's capacitance
  std::vector<double> loading_pct;           ///< largest phase current in percent of the rating
  Complex S_source;                          ///< delivered by the source, ahead of its impedance
  Complex S_load;
  std::vector<Complex> S_der;   ///< delivered by each unit
  Complex S_shunt;              ///< drawn by the capacitance of the lines
  std::vector<double> vuf_pct;  ///< negative over positive sequence; NaN without all phases
  int iterations = 0;
  bool converged = false;

  Complex losses() const;

  /// The lowest and the highest voltage, the first of equal ones. Throws a ValueError when no bus
  /// has a voltage.
  Extreme v_min() const;
  Extreme v_max() const;

  /// Mean voltage of a bus over its phases, pu; NaN when it has none.
  double v_mean(std::size_t bus) const;

  /// Voltages of one bus, pu. Throws a ValueError for a name that no bus bears.
  const std::array<double, 3>& bus(const std::string& name) const;

  /// One line for the user.
  std::string summary() const;
};

}  // namespace der
