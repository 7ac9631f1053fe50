#pragma once

#include "der/feeder/feeder.h"

namespace der {

/// The curve's value at a voltage: straight between its points, constant beyond its ends. Throws a
/// ValueError for a curve without points.
double interp_curve(double v, const Curve& curve);

/// The control law of one unit, its texts read once.
class Inverter {
 public:
  explicit Inverter(const DER& unit);

  /// What the unit delivers at that voltage: active power in kW, reactive power in kvar.
  Complex at(double v_pu) const;

  /// True when its power follows the voltage, which can make a load flow swing.
  bool follows_voltage() const { return volt_watt_ || reactive_ == Reactive::volt_var; }

  double s_kva() const { return s_kva_; }

  double p_kw;    ///< available
  double q_kvar;  ///< in mode "q", supplied

 private:
  enum class Reactive { none, power_factor, fixed, volt_var };

  double reactive_power(double p, double v_pu) const;

  Reactive reactive_ = Reactive::none;
  bool volt_watt_ = false;
  bool active_first_;
  double s_kva_;
  double p_rated_;
  double p_min_pu_;
  double q_per_p_;
  Curve vv_curve_;
  Curve vw_curve_;
};

inline Complex der_setpoint(const DER& unit, double v_pu) { return Inverter(unit).at(v_pu); }

}  // namespace der
