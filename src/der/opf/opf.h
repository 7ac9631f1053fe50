#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/series.h"
#include "der/feeder/feeder.h"

/// The least-cost schedule of the units on a radial feeder, within the limits of its voltages and
/// lines. Powers are in kW, kvar and kVA, energies in kWh, prices and costs in F.
namespace der {

/// A generating set, which runs or stands still at each step.
struct OPFGenset {
  std::string bus;
  double p_rated = 0;
  double p_min_pu = 0.3;    ///< of p_rated, lowest power while it runs
  double q_max_pu = 0.6;    ///< of p_rated, either way while it runs
  double f0 = 0.08145;      ///< L/h of fuel for each kW of p_rated while it runs
  double f1 = 0.246;        ///< L of fuel for each kWh
  double fuel_price = 800;  ///< F/L
  double om_per_hour = 500;
  double start_cost = 1000;
  std::string name;
};

/// A battery behind an inverter. It ends with at least the energy that it starts with, and may
/// start outside its limits.
struct OPFStorage {
  std::string bus;
  double e_kwh = 0;
  double p_max = 0;             ///< charging and discharging
  std::optional<double> s_kva;  ///< of the inverter; p_max when absent or 0
  double eta = 0.95;            ///< of charging, and of discharging
  double soc_min = 0.1;         ///< of e_kwh, as the next two
  double soc_max = 0.95;
  double soc0 = 0.5;
  double deg_cost = 30;  ///< F/kWh discharged
  std::string name;
};

/// Sun or wind behind an inverter, which may use less than there is.
struct OPFRenewable {
  std::string bus;
  Series p_avail;  ///< one value for each step, or one for all; below 0 counts as 0
  double s_kva = 0;
  bool reactive = true;     ///< the inverter also supplies and draws reactive power
  double curtail_cost = 1;  ///< F/kWh available and not used
  std::string name;
};

struct OPFProblem {
  Feeder feeder;             ///< without transformers; its own units are left out
  Series load_profile;       ///< what the loads are multiplied by, one value for each step
  Series price_import;       ///< F/kWh, one value for each step or one for all
  Series price_export{0.0};  ///< the same
  double p_export_max = 0;
  double v_min = 0.95;  ///< pu, at every bus
  double v_max = 1.05;
  double v_source = 1;  ///< pu
  double dt_h = 1;      ///< length of a step, h
  std::vector<OPFGenset> gensets;
  std::vector<OPFStorage> storages;
  std::vector<OPFRenewable> renewables;
  /// kVA, by the name of the line or, without one, its two buses: "A-B".
  OrderedMap<std::string, double> s_line_max;
  double loss_penalty = 5;  ///< F/kWh lost, not part of the cost
};

struct OPFOptions {
  double time_limit = 300;  ///< s; less where the calculation has to be done sooner
  double gap = 1e-4;        ///< relative, between the cost and the least one that is possible
  bool validate = true;     ///< replay the schedule with the three-phase load flow
  int iterations = 4;       ///< solves at most, each with better losses
  double tol_loss = 0.01;   ///< relative error of the losses that is good enough
};

/// One value for each step everywhere; units stand in their order in the problem.
struct OPFResult {
  struct Unit {
    Series p, q;  ///< supplied
  };
  struct Genset : Unit {
    Series u;  ///< 1 while it runs, else 0
  };
  struct Storage : Unit {
    Series pc, pd;  ///< charging and discharging power
    Series soc;     ///< kWh at the end of the step
  };
  /// Takes what the loads of a bus feed in and nobody uses: its `p` is below 0.
  struct Surplus : Unit {
    std::string bus;
  };

  double cost = 0;
  std::string status;  ///< holds "Optimal" when no schedule costs less
  Series load_kw;
  Series import_kw, export_kw, q_source;  ///< exchanged at the source
  std::vector<Unit> renewables;
  std::vector<Genset> gensets;
  std::vector<Storage> storages;
  std::vector<Surplus> surpluses;  ///< where loads feed the feeder
  Series unused_kw;                ///< by all of them; empty without any
  Series loss_lin_kw;              ///< as the schedule was found with them
  Series loss_quadratic_kw;        ///< of the powers that flow in the schedule
  Series v_min_lin;                ///< pu
  // From the three-phase load flow: NaN for a step without one.
  Series loss_ac_kw;
  Series v_min_ac, v_max_ac;  ///< pu
  Indicators kpi;

  /// The series of the network and of each unit under the names that an answer gives them, such as
  /// "p_PV". Units that share a name are told apart.
  SeriesByName series(const OPFProblem& problem) const;
};

/// Throws a ValueError for a feeder with transformers and for values that do not fit together, a
/// LoadFlowError for a feeder that is no tree, a KeyError for an unknown bus, and an
/// InfeasibleError when no schedule keeps to the limits.
OPFResult solve_opf(const OPFProblem& problem, const OPFOptions& options = {});

}  // namespace der
