#pragma once

#include <vector>

#include "circuit/network.h"
#include "loadflow/load_flow.h"
#include "loadflow/stepping.h"

/// On-load tap changers: transformers whose ratio moves in steps.
namespace tapchanger {

/// A dipole of any type that has data of a tap changer.
bool is_changer(const Dipole& dipole);

/// The tap changer of a dipole, on its initial tap. Its transformer stands at the portIn end of the
/// dipole, the primary side; a higher tap lowers the secondary voltage.
struct TapChanger : SteppedRegulator {
  /// Reads the equipment data. Which node is regulated, only `collect` finds out.
  explicit TapChanger(Dipole& dipole);

  double pct;    ///< change of the ratio from tap to tap, %
  bool primary;  ///< regulates the primary side instead of the secondary
  const Branch* branch = nullptr;
  std::optional<int> node;  ///< whose voltage it regulates

  /// Of the present tap, by which it multiplies that of a transformer between two levels.
  double ratio() const { return 1.0 + pos * pct / 100.0; }
  void apply() const;  ///< gives the dipole the present tap
};

/// The tap changers of a network whose branches are found. One whose branch is open, or whose
/// regulated side is the neutral, is not automatic.
std::vector<TapChanger> collect(Network& network);

/// Puts every tap changer on its initial tap.
void normalize(Network& network);

/// Load flow in which the tap changers keep their voltages. They begin on their present taps.
bool solve_load_flow(std::vector<TapChanger>& changers, LoadFlow& flow,
                     const std::function<bool()>& inner);

/// Writes the taps after a load flow, and warns of voltages outside their bands.
void report(const std::vector<TapChanger>& changers, Network& network);

}  // namespace tapchanger
