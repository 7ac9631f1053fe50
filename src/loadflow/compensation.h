#pragma once

#include <vector>

#include "circuit/load_flow.h"
#include "circuit/network.h"
#include "loadflow/stepping.h"
#include "loadflow/var_compensator.h"

/// Shunt compensation: capacitor banks and reactors in steps, STATCOM and SVC.
namespace compensation {

/// A load bus whose `derType` is "capbank".
bool is_compensator(const Dipole& dipole);

/// A capacitor bank or reactor of equal steps, with its initial steps in service. Its position is
/// the number of steps in service, from 0 to `pmax`.
struct Compensator : SteppedRegulator {
  explicit Compensator(Dipole& dipole);

  double qstep;  ///< Mvar that one step supplies at 1 per unit, negative for a reactor

  /// Reactive power supplied at a voltage in per unit, Mvar.
  double q(double voltage) const { return pos * qstep * voltage * voltage; }
};

/// The banks of a network, in the order of its components.
std::vector<Compensator> collect(Network& network);

/// Gives every bank the reactive power of its initial steps, and every STATCOM and SVC its
/// reference voltage.
void normalize(Network& network);

/// Load flow in which banks, STATCOM and SVC keep their voltages. Banks begin with their initial
/// steps, `devices` where the last load flow of the network left them. Returns the number of steps
/// switched.
int solve_load_flow(Network& network, VarRegulation& devices, const LoadFlow& solver);

}  // namespace compensation
