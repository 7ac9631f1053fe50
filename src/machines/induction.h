#pragma once

#include <string>
#include <vector>

#include "circuit/network.h"
#include "induction/circuit.h"

/// Cage induction machines of a drawn network: motors and fixed-speed generators. Each is a load
/// bus whose powers follow from its voltage and its load torque.
namespace induction {

/// The machine that a dipole stands for. Its rated voltage is the nominal one; voltages,
/// slips, torques and currents are per unit of the machine.
struct Machine {
  /// Throws when the rated power is missing or the equivalent circuit is impossible.
  explicit Machine(Dipole& dipole);

  Dipole& d;
  std::string name;
  double sn;  ///< rated apparent power, MVA
  Circuit c;
  double t0;  ///< coefficient of the load torque, negative for a generator
  double k;   ///< exponent of the load torque
  double h;   ///< inertia constant, s

  // The last operating point
  double v = 1;
  double s = 0;
  bool ok = true;  ///< false when the motor has stalled or the generator runs away
  double te = 0;
  double i = 0;
  Complex S;            ///< absorbed, MVA
  bool settled = true;  ///< false when the load flow could not follow it

  /// Finds the operating point at a voltage, and returns the power absorbed there.
  Complex operate(double voltage);

  /// Impedance R + jX in a short circuit after IEC 60909, in ohms at a voltage in kV.
  Complex sc_impedance(double u_kv) const;

  OrderedMap<std::string, Value> tags() const;
};

/// The machines of a network, in the order of its components.
std::vector<Machine> collect(Network& network);

/// Gives every machine's dipole the powers that it absorbs at 1 per unit of voltage.
void normalize(Network& network);

/// What to say of a motor that has stalled or a generator that runs away.
std::string stall_text(const Machine& machine);

}  // namespace induction
