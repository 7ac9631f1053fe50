#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "circuit/dipole.h"

namespace protection {

/// A time or time multiplier that a device is set with. Throws when it is negative: the device
/// would trip before the fault.
double delay_setting(const Dipole& settings, std::string_view key, double otherwise);

/// The transformer between the line and a relay. Above `isat` its output does not grow.
struct CurrentTransformer {
  double ipn;  ///< rated primary current, A
  double isn;  ///< rated secondary current, A
  double alf;  ///< accuracy-limit factor at the burden that is connected

  double isat() const { return alf * ipn; }  ///< A primary
};

/// A protective device, the way it is set, and what it does for one fault. What its kind does not
/// measure is absent.
struct Device {
  /// Reads the data of a switch.
  explicit Device(Dipole& dipole);

  /// Whether a dipole carries a protective device.
  static bool protects(const Dipole& dipole);

  Dipole* breaker;   ///< the switch that carries the device
  std::string name;  ///< the switch's, or "S" and its Id
  std::string kind;  ///< "fuse", or the switch's protType in lower case
  double brk = 0;    ///< operating time of the breaker, s
  std::optional<CurrentTransformer> ct;

  double I = 0;      ///< largest phase current, A
  double I0 = 0;     ///< residual current: magnitude of the sum over the phases, A
  double t = INF;    ///< tripping time, breaker included, s; infinite when the device does not trip
  std::string info;  ///< why it trips: "51", "gG", "zone 1", …

  std::optional<double> Isec;                ///< seen behind the current transformer, A
  bool sat = false;                          ///< the current transformer saturates
  std::optional<Complex> Z, Zsec;            ///< apparent impedance, primary and secondary ohm
  std::optional<double> V0;                  ///< % of the voltage before the fault
  double P0 = 0, Q0 = 0;                     ///< zero-sequence power, kW and kvar, beside V0
  std::optional<double> Idiff, Ibias, Ithr;  ///< A
  bool internal = false;                     ///< the fault lies in the protected zone, beside Ibias

  struct CurvePoint {
    double I;  ///< A
    double t;  ///< s
  };
  std::vector<CurvePoint> curve;  ///< time against phase current, where the kind has such a curve

  /// The primary current that the relay sees.
  double seen(double current) const { return ct ? std::min(current, ct->isat()) : current; }

  /// The relay gives its order after a delay; an infinite one is no order.
  void trip(double delay, std::string reason) {
    t = delay + brk;
    info = std::move(reason);
  }
};

}  // namespace protection
