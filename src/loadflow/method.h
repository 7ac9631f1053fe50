#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "circuit/load_flow.h"
#include "circuit/network.h"

/// The buses of a network per unit of Sbase and Ubase, indexed by node number. A load flow looks
/// for the voltages at which the scheduled powers flow.
struct Buses {
  SparseMatrix<Complex> Y;  ///< without the neutral's admittances; holds its whole diagonal
  std::vector<BusKind> kind;
  std::vector<int> pv_pq;          ///< nodes whose angle is free, ascending
  std::vector<int> pq;             ///< nodes whose magnitude is free, ascending
  std::vector<double> Psch, Qsch;  ///< scheduled net injections
  std::vector<double> V, angV;     ///< present voltages
  std::vector<Complex> phasor;     ///< the same as complex numbers
  std::vector<Complex> current;    ///< into the network, at the present voltages
  std::vector<double> P, Q;        ///< net injections at the present voltages
  /// Conducting branches join every bus to the slack. Nothing else determines the voltages of a
  /// section; what a solver made of it would be rounding.
  bool joined_to_slack = false;

  double DP(int node) const { return Psch[node] - P[node]; }
  double DQ(int node) const { return Qsch[node] - Q[node]; }

  /// Sets the phasor of a node to its magnitude and angle.
  void update_phasor(int node) { phasor[node] = std::polar(1.0, angV[node]) * V[node]; }
};

/// One way to improve the voltages. An object serves one network and keeps what it found out about
/// it.
class Method {
 public:
  virtual ~Method() = default;

  /// Called before the first run, and again if the pattern of the admittances should change.
  virtual void analyse(const Buses&) {}

  /// Begins a run: the values of admittances and the kinds of buses may have changed.
  virtual void start(const Buses&) {}

  /// Corrects the free magnitudes and angles, and their phasors. False when the equations are
  /// singular.
  virtual bool correct(Buses& buses) = 0;

  /// Ends a run whose corrections left magnitudes and angles behind the phasors.
  virtual void finish(Buses&) {}

  virtual const char* not_converged() const = 0;  ///< message, with %d for the iterations
  virtual const char* singular() const = 0;       ///< message
};

/// The solver that corrects the voltages by this method until the largest power mismatch is at most
/// `precision` (per unit), or `maxIter` corrections were made.
LoadFlow solver_by(std::unique_ptr<Method> method, double precision, std::optional<int> maxIter);
