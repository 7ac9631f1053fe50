#pragma once

#include <optional>

#include "base/complex.h"

namespace induction {

/// Data of a cage induction machine, per unit of its own rating.
struct CircuitData {
  double rs = 0.01;  ///< stator resistance
  double xs = 0.08;  ///< stator leakage reactance
  double xm = 3.0;   ///< magnetising reactance, positive
  double rr = 0.03;  ///< rotor resistance referred to the stator, positive
  double xr = 0.08;  ///< rotor leakage reactance referred to the stator
};

/// Steady-state equivalent circuit of a cage induction machine: the stator branch in series with
/// the magnetising reactance, which is parallel to the rotor branch rr/s + j xr.
///
/// Everything is per unit of the machine. Powers are absorbed, so a motor has positive active
/// power. The slip s is 0 at synchronous speed and 1 at standstill; a generator has negative slip
/// and torque. The load torque is t0 (1 - s)^k; a negative t0 drives a generator at constant
/// torque, whatever k.
class Circuit {
 public:
  /// Throws when xm or rr is not positive.
  explicit Circuit(const CircuitData& data = {});

  const CircuitData& data() const { return data_; }

  /// Input impedance at a slip.
  Complex z(double s) const;

  struct Steady {
    Complex S;  ///< absorbed power
    double Te;  ///< electromagnetic torque
    Complex i;  ///< stator current
  };
  Steady steady(Complex v, double s) const;

  /// Electromagnetic torque at 1 per unit of voltage.
  double te1(double s) const;

  /// Slip of the largest motor torque, at most 1.
  double s_tmax() const { return s_tmax_; }
  /// Slip of the largest generator torque.
  double s_tmin() const { return -s_tmax_; }

  struct Slip {
    double s;
    bool ok;  ///< false for a stalled motor (s = 1) and a generator that runs away (s_tmin)
  };
  /// Stable slip at which the machine carries its load torque.
  Slip solve_slip(Complex v, double t0, double k = 2.0) const;

  struct Load {
    double s;
    bool ok;
    double P, Q;
    double I;
    double cosphi;
  };
  struct Summary {
    double I_start, T_start;
    double T_max, s_Tmax;
    Complex Z_start;
    std::optional<Load> load;  ///< only for a given load torque
  };
  /// Starting values and, under a load torque, the operating point, all at 1 per unit of voltage.
  Summary summary(std::optional<double> t0 = {}, double k = 2.0) const;

  /// The machine as an internal voltage behind rs + j X_transient.
  struct Transient {
    double X_transient;
    double X_open;    ///< reactance with the rotor open
    double T0_omega;  ///< open-circuit time constant times the base angular frequency
  };
  Transient transient() const;

 private:
  CircuitData data_;
  Complex z_thevenin_;  ///< stator, magnetising and rotor leakage as the rotor resistance sees them
  double emf2_;         ///< square of the voltage behind it, at 1 per unit on the stator
  double s_tmax_;
};

}  // namespace induction
