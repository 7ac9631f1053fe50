#pragma once

#include <cmath>
#include <optional>
#include <string>

#include "circuit/network.h"
#include "machines/reactive_range.h"

/// Doubly-fed induction generators: the stator on the bus, the rotor behind a back-to-back
/// converter.
namespace dfig {

/// Steady state of a generator at one voltage, power and slip, per unit of its rating. Powers count
/// positive towards the grid.
struct OperatingPoint {
  double s;       ///< slip
  double ps, qs;  ///< stator powers
  double pr;      ///< slip power from the rotor into its converter, positive above synchronism
  double is;      ///< stator current
  double ir, vr;  ///< rotor current and voltage, referred to the stator
  double loss;    ///< copper losses
  double pmech;   ///< taken from the shaft
  double qg = 0;  ///< reactive power of the grid-side converter

  /// False when no stator power makes up the power of the whole machine.
  bool exists() const { return std::isfinite(ps); }
};

/// The generator that a dipole stands for. Data are per unit of the rated power `sn` and of the
/// nominal voltage unless a unit is given.
struct Dfig {
  /// Throws when there is no rated power or no magnetising reactance.
  explicit Dfig(const Dipole& dipole);

  const Dipole& d;
  std::string name;
  double sn = 0;                ///< rated apparent power, MVA
  double rs = 0.006;            ///< stator resistance
  double xs = 0.12;             ///< stator leakage reactance
  double xm = 3.5;              ///< magnetising reactance
  double rr = 0.006;            ///< rotor resistance, referred to the stator
  double xr = 0.15;             ///< rotor leakage reactance, referred to the stator
  double smin = -0.3;           ///< slip at the highest speed
  double smax = 0.3;            ///< slip at the lowest speed
  double wn = 1.2;              ///< speed at rated power when tracking the maximum power
  double irmax = 1.1;           ///< rotor current limit
  double ismax = 1.0;           ///< stator current limit
  double vrmax = 0.4;           ///< rotor voltage limit
  double sgsc = 0.3;            ///< rating of the grid-side converter
  double qgsc = 0.0;            ///< reactive power of the grid-side converter
  double isc = 5.0;             ///< short-circuit current with the crowbar in
  double imax = 1.1;            ///< short-circuit current of the converter alone
  double rx = 0.1;              ///< R/X with the crowbar in
  std::optional<double> slip0;  ///< imposed slip, in place of the one that follows the power

  /// Slip at an active power: the imposed one, or that of the maximum power within the speed range.
  double slip(double p) const;

  /// Operating point at bus voltage v, with p delivered by the whole machine and qs by its stator.
  OperatingPoint point(double v, double p, double qs, double s) const;
  /// Whether the machine's currents and rotor voltage stay within their limits.
  bool feasible(const OperatingPoint& point) const;
  /// Reactive power that the machine can deliver, per unit; absent when it can't run at all.
  std::optional<ReactiveRange> q_range(double v, double p) const;
  /// Operating point at the powers of the dipole.
  OperatingPoint operate(double v) const;

  OrderedMap<std::string, Value> tags(const OperatingPoint& point) const;

  /// Impedance R + jX in a short circuit with the crowbar in, in ohms at a voltage in kV.
  Complex sc_impedance(double u_kv) const;
};

/// Lets the machines that hold a voltage set their own reactive limits (`qlimMode` "dfig"), unless
/// the request chose others.
void normalize(Network& network);

/// Reactive limits in Mvar at a bus voltage in per unit and an active power in MW.
ReactiveRange q_limits(const Dipole& dipole, double v, double Pgen);

/// Writes each generator's operating point after a load flow, and warns of exceeded limits and of
/// powers at which there is none.
void annotate(Network& network);

}  // namespace dfig
