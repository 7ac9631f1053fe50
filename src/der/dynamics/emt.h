#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "base/complex.h"
#include "base/series.h"
#include "der/dynamics/emt_schedule.h"

/// One three-phase inverter that follows its grid, in instantaneous values. The converter is a
/// voltage source that its control sets once in each sampling period; it has no switching ripple.
/// Behind its filter and the impedance of the grid stands a source that may dip, jump in phase and
/// change its frequency. Space vectors have the length of a phase's peak value; currents and powers
/// are positive towards the grid.
namespace der {

/// Values of the phases a, b and c.
using Phases = std::array<double, 3>;

/// The space vector of three phase values, without what is common to them.
Complex abc_to_ab(const Phases& phases);
Phases ab_to_abc(Complex vector);

/// What happens to the inverter from t = 0 on. Before that, everything is as at t = 0.
struct EmtScenario {
  double t_end = 0.5;                           ///< s
  Schedule<double> p_ref = 0.0;                 ///< W
  Schedule<double> q_ref = 0.0;                 ///< var
  Schedule<Phases> grid_v = Phases{1, 1, 1};    ///< amplitudes of the grid's phases, pu
  std::optional<Schedule<double>> grid_f = {};  ///< Hz; nominal when absent
  Schedule<double> grid_phase = 0.0;            ///< rad, added to the grid's angle
  std::optional<Schedule<double>> p_pv = {};    ///< W that feed the DC link; none when absent
  std::int64_t record_every = 1;                ///< keeps one sample in so many
};

/// Samples of a run at the times `t`, s.
struct EmtRecord {
  static constexpr int series = 18;

  Series t;
  Series ia, ib, ic;      ///< A, through the filter
  Series va, vb, vc;      ///< V, between phase and neutral at the connection
  Series p, q;            ///< W and var at the connection
  Series f_pll;           ///< Hz
  Series vdc;             ///< V
  Series id, iq, vd, vq;  ///< A and V, peak values in the frame of the phase-locked loop
  Series id_ref, iq_ref;  ///< A, peak
  Series v_rms;           ///< length of the voltage vector, pu
};

struct EMTInverter {
  double s_kva = 100;
  double v_ll = 400;           ///< V, RMS between phases
  double f = 50;               ///< Hz
  double lf_pu = 0.1;          ///< reactance of the filter
  double rf_pu = 0.005;        ///< its resistance
  double scr = 10;             ///< short-circuit power of the grid over the rating
  double xr_grid = 5;          ///< reactance of the grid over its resistance
  double ts = 0.0001;          ///< s, sampling period of the control
  int substeps = 10;           ///< integration steps in each
  double bw_current_hz = 400;  ///< bandwidth of the current control
  double pll_wn_hz = 20;       ///< natural frequency of the phase-locked loop
  double pll_zeta = 0.707;     ///< its damping
  bool pll_maf = false;        ///< its error is averaged over half a period
  double imax_pu = 1.2;
  bool lvrt = true;         ///< supports the voltage in a dip with reactive current
  double v_lvrt = 0.9;      ///< pu, below which it does
  double k_lvrt = 2;        ///< current for each voltage that is missing, pu
  bool dc_link = false;     ///< the capacitor and its voltage control are simulated
  double v_dc_ref = 750;    ///< V
  double c_dc = 0.005;      ///< F
  double dc_bw_hz = 15;     ///< bandwidth of the control of the DC voltage
  double v_dc_fixed = 750;  ///< V, without `dc_link`
  double t_init = 0.2;      ///< s that are simulated before t = 0 and not recorded

  double wb() const;   ///< nominal angular frequency, rad/s
  double vpk() const;  ///< rated voltage of a phase, V peak
  double ipk() const;  ///< rated current, A peak
  double Lf() const;   ///< H
  double Rf() const;   ///< ohm
  double Lg() const;   ///< H, of the grid
  double Rg() const;   ///< ohm
  double kpi() const;  ///< gains of the current control, V/A and V/(A s)
  double kii() const;
  double kp_pll() const;  ///< gains of the phase-locked loop, rad/s and rad/s²
  double ki_pll() const;

  /// Throws a RuntimeError when the numbers run away, as they do without a rating.
  EmtRecord run(const EmtScenario& scenario) const;
};

/// Difference between the largest and the smallest value from t0 until before t1. Throws a
/// ValueError when there is none.
double ripple(const Series& x, const Series& t, double t0, double t1);

}  // namespace der
