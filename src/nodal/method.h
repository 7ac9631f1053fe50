#pragma once

#include "nodal/equations.h"

/// One way to solve the equations of a load flow, step by step. An object serves one network and
/// keeps what it found out about it.
class Method {
 public:
  virtual ~Method() = default;

  /// Called once, before the first correction.
  virtual void analyse(const Equations&) {}

  /// Begins a run: the values of admittances and the kinds of buses may have changed.
  virtual void start(const Equations&) {}

  /// Corrects the free voltages. False when the equations are singular.
  virtual bool correct(Equations& equations) = 0;

  /// Whether the state that it has found lies beyond the most that the network can carry, where the
  /// same powers balance a second time. False for a method that can't tell.
  virtual bool is_beyond_peak(const Equations&) { return false; }

  virtual int max_corrections() const = 0;
  virtual const char* not_converged() const = 0;  ///< message, with %d for the corrections made
  virtual const char* singular() const = 0;       ///< message
};
