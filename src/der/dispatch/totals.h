#pragma once

#include "der/dispatch/dispatch.h"

namespace der::dispatch {

/// Sums over the horizon, for the costs and the indicators.
struct Totals {
  const DispatchProblem& problem;
  const Schedule& schedule;

  double energy(const Series& power) const;                      ///< kWh
  double value(const Series& power, const Series& price) const;  ///< F
  double fuel(std::size_t genset) const;                         ///< L
  double co2() const;                                            ///< kg, of fuel and imports
};

}  // namespace der::dispatch
