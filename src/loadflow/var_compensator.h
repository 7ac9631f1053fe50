#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "circuit/equipment.h"
#include "circuit/load_flow.h"
#include "circuit/network.h"

namespace compensation {

using equipment::var_kind;
using equipment::VarKind;

/// A STATCOM or SVC. It holds its bus on a droop line, `vref` less `slope` for each `qmax` that it
/// supplies, while its output stays within limits that depend on the voltage. Voltages are per unit
/// of `Ubase`, powers in Mvar and positive when supplied.
struct VarCompensator {
  VarCompensator(Dipole& dipole, VarKind kind);

  Dipole* d;
  VarKind kind;
  std::string name;
  double qmax;   ///< capacitive rating at 1 per unit
  double qind;   ///< inductive rating at 1 per unit
  double vref;   ///< voltage without output
  double slope;  ///< voltage drop at an output of qmax

  int mode = 0;  ///< 0 on the droop line, +1 at the capacitive limit, -1 at the inductive limit
  double vset;   ///< voltage that it holds on the droop line, at first vref
  double v;      ///< bus voltage after the last load flow
  double q = 0;  ///< output after the last load flow

  double qcap(double voltage) const { return qmax * reach(voltage); }  ///< largest supply
  double qabs(double voltage) const { return qind * reach(voltage); }  ///< largest absorption
  double limit(double voltage) const { return mode > 0 ? qcap(voltage) : -qabs(voltage); }
  double droop() const { return slope / std::max(qmax, 1e-9); }  ///< voltage drop per Mvar
  double droop_voltage(double output) const { return vref - droop() * output; }

  /// The other dipoles that could hold the voltage of the same bus. Those in front go first.
  std::vector<const Dipole*> in_front, behind;
  bool shares_bus() const { return !in_front.empty() || !behind.empty(); }

 private:
  double reach(double voltage) const {
    return kind == VarKind::statcom ? voltage : voltage * voltage;
  }
};

/// Brings all STATCOM and SVC of a network together onto their droop lines or limits. Devices on
/// nearby buses feel one another, so they are not moved one by one: after each load flow the
/// outputs are found at which every device would be content if the voltages followed the outputs as
/// they did between the load flows so far. What was learnt serves all load flows of the network.
class VarRegulation {
 public:
  /// Warns of devices drawn as the slack bus, which are left out.
  explicit VarRegulation(Network& network);

  /// One load flow with the devices regulated. Ends at the first run that does not converge.
  void solve(const LoadFlow& solver);

  /// Makes the devices generators again, writes their results and warns of limits.
  void report();

 private:
  void find_neighbours();
  void run(const LoadFlow& solver);
  bool is_settled(double leniency) const;
  void learn();
  void aim();
  bool hold_at_limits();
  double& sensitivity(std::size_t i, std::size_t j) {
    return sensitivity_[i * devices_.size() + j];
  }

  Network& network_;
  std::vector<VarCompensator> devices_;
  /// Generators that share a bus with a device, and the Mvar that the request gives them.
  std::vector<std::pair<Dipole*, double>> generators_;
  /// How the voltage of each device follows the output of each, per unit for each Mvar. Symmetric
  /// and positive definite.
  std::vector<double> sensitivity_;

  struct Reading {
    std::vector<double> v, q;  ///< of each device
  };
  /// The last readings since `solve` began, by the devices that had left their shared buses to
  /// others: only readings alike in this tell how voltages follow outputs.
  std::map<std::vector<bool>, Reading> readings_;
};

}  // namespace compensation
