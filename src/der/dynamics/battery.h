#pragma once

#include <vector>

#include "base/series.h"

namespace der {

/// Open-circuit voltage of one cell at a state of charge.
struct OcvPoint {
  double soc;
  double volts;
};

/// What describes a pack of equal cells behind its converter. A state of charge is a fraction of
/// the capacity.
struct BatteryData {
  double capacity_kwh = 100;  ///< at the nominal voltage of the cells, 3.2 V
  double p_max_kw = 50;       ///< AC, charging as well as discharging
  double soc = 0.5;           ///< at the start
  double soc_min = 0.1;       ///< nothing is discharged at or below it
  double soc_max = 0.95;      ///< nothing is charged at or above it
  int n_series = 0;           ///< cells in series; as `v_dc_nom` says when not positive
  double v_dc_nom = 768;      ///< V
  std::vector<OcvPoint> ocv = {{0.0, 2.8}, {0.05, 3.1}, {0.1, 3.2},  {0.2, 3.25}, {0.4, 3.28},
                               {0.6, 3.3}, {0.8, 3.33}, {0.9, 3.35}, {0.95, 3.4}, {1.0, 3.6}};
  double r0_cell = 0.00025;  ///< ohm, in series
  double r1_cell = 0.00015;  ///< ohm, of the RC branch
  double c1_cell = 200000;   ///< F, of the RC branch
  double i_max_c = 1;        ///< largest current as a multiple of the capacity in Ah
  double v_cell_min = 2.5;   ///< V
  double v_cell_max = 3.65;  ///< V
  double eta_conv = 0.97;    ///< of the converter, one way
  double v1 = 0;             ///< V, of the pack's RC branch at the start
};

/// A battery as its Thévenin equivalent: an open-circuit voltage that follows the state of charge,
/// a resistance and one RC branch. Currents and powers are positive when it discharges. It holds no
/// state: whoever simulates it carries that and hands it in.
class Battery {
 public:
  struct State {
    double soc;
    double v1;  ///< V, of the RC branch
  };
  struct PowerWindow {
    double charge;     ///< kW, 0 or less
    double discharge;  ///< kW, 0 or more
  };
  struct Flow {
    double i;       ///< A
    double p_dc_w;  ///< W, less than was asked for when the circuit can't deliver it
  };
  struct Derivatives {
    double soc;  ///< 1/s
    double v1;   ///< V/s
    double i;    ///< A
  };
  /// One value for each step: the state of charge and the voltage at its end, power and current as
  /// they last were.
  struct Profile {
    Series p;  ///< kW, AC
    Series soc;
    Series v;               ///< V, DC
    Series i;               ///< A, DC
    double losses_kwh = 0;  ///< of all steps
  };

  /// Throws a ZeroDivisionError or a ValueError when the circuit has a part without a size, and a
  /// ValueError for an open-circuit curve that doesn't ascend.
  explicit Battery(BatteryData data = {});

  const BatteryData& data() const { return data_; }
  double q_ah() const { return q_ah_; }  ///< capacity
  double r0() const { return r0_; }      ///< ohm, of the pack like the following
  double r1() const { return r1_; }
  double c1() const { return c1_; }  ///< F
  double i_max() const { return data_.i_max_c * q_ah_; }

  /// Open-circuit voltage, V.
  double voc(double soc) const;
  /// DC voltage, V.
  double terminal_voltage(double i, const State& state) const;
  Flow current_for_power(double p_dc_w, const State& state) const;
  /// What the AC side may ask for, within the current, the cell voltages and the range of the state
  /// of charge.
  PowerWindow power_limits_kw(const State& state) const;
  double ac_to_dc(double p_ac_kw) const;
  /// For a power inside the window.
  Derivatives derivatives(double p_ac_kw, const State& state) const;

  /// Follows a profile of AC powers, each held for `dt_s`, as far as the window allows.
  Profile simulate(const Series& p_ac_kw, double dt_s, State& state) const;

 private:
  BatteryData data_;
  double q_ah_;
  double r0_;
  double r1_;
  double c1_;
};

}  // namespace der
