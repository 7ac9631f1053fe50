#pragma once

#include <string>
#include <vector>

#include "loadflow/limits.h"
#include "loadflow/load_flow.h"

namespace compensation {

/// A STATCOM or SVC. It stands on a droop line, `vref` less `slope` for each `qmax` that it
/// supplies, while its output stays within limits that depend on the voltage. Voltages are per unit
/// of the nominal one, powers in Mvar and positive when supplied.
struct VarCompensator : LimitedRegulator {
  explicit VarCompensator(Dipole& dipole);

  Dipole* d;
  std::string name;
  double qmax;   ///< capacitive rating at 1 per unit
  double qind;   ///< inductive rating at 1 per unit
  double vref;   ///< voltage without output
  double slope;  ///< voltage drop at an output of qmax, or of qind where there is no qmax

  ReactiveRange limits(double v) const;
  double droop() const;  ///< voltage drop per Mvar
  /// Output at each voltage, on the droop line or at the limit where it stands.
  PowerLaw output() const;

  Injection* injection = nullptr;  ///< in the load flow that regulates it
  void configure() { injection->following = output(); }
  void read(const LoadFlow& flow) { see(flow.voltage(injection->node)); }  ///< the last run
  void see(double v);  ///< takes over the voltage and what follows from it
};

/// The devices of a load flow, in the order of the network's components. Warns of those drawn as
/// the slack bus, which are left out.
std::vector<VarCompensator> collect_var(LoadFlow& flow);

/// Writes the results of a device and warns of a limit that it has reached.
void report(const VarCompensator& device);

}  // namespace compensation
