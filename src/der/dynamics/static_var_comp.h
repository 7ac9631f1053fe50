#pragma once

#include <numbers>
#include <string>

#include "der/dynamics/phase_lock.h"

namespace der::rms {

/// A static compensator: a reactive current that holds the voltage of its bus on a characteristic,
/// vref - slope Q/qcap. A STATCOM is limited in its current, an SVC in its susceptance.
struct StaticVarComp {
  int bus = 0;
  double s_mva = 0;  ///< the larger of `qcap` and `qind`
  bool svc = false;
  double v_set = 1;     ///< voltage at which it delivers nothing
  double qcap = 1;      ///< Mvar that it can deliver at nominal voltage
  double qind = 1;      ///< Mvar that it can absorb
  double slope = 0.03;  ///< voltage that it gives up at `qcap`, or at `qind` when `qcap` is 0
  double kp = 2;        ///< of the voltage regulator
  double ki = 100;      ///< 1/s
  double tau_i = 0.01;  ///< s, of the output
  double tau_v = 0.01;  ///< s, of the voltage measurement
  double wn_pll = 2 * std::numbers::pi * 15;  ///< rad/s, of the phase-locked loop
  double zeta = 0.707;
  std::string name = "STATCOM";

  double vref = 1;  ///< `v_set` at the start

  PhaseLock lock = {};
  Scale scale = {};

  /// Angle and integrator of the phase-locked loop, measured voltage, integrator of the regulator,
  /// output: the current of a STATCOM, the susceptance of an SVC.
  using State = std::array<double, 5>;
  static constexpr std::string_view names[] = {"P", "Q", "I", "vm", "ir"};

  static constexpr Role role() { return Role::PQ; }

  /// Limits of the output.
  double icap() const { return qcap / s_mva; }
  double iind() const { return qind / s_mva; }
  /// Voltage for each unit of reactive power on the characteristic.
  double droop() const;

  State init(Complex V, Complex S);
  Drive drive(const State& x, double t) const;
  State deriv(const State& x, const Terminal& at, double t) const;
  std::array<double, 5> outputs(const State& x, const Terminal& at, double t) const;

 private:
  double current(const State& x) const { return svc ? x[4] * x[2] : x[4]; }
};

}  // namespace der::rms
