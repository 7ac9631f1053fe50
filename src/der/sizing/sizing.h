#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/series.h"

/// The sizes of a plant of sun, wind, batteries, generating sets and a grid connection that serve a
/// load at the least yearly cost. Powers are in kW, energies in kWh, costs in F.
namespace der {

/// Prices to be replaced by present ones. Lives are in years, operation and maintenance (`om`) is
/// for each year.
struct Costs {
  double pv_capex = 450000;  ///< F/kWp
  double pv_life = 25;
  double pv_om = 7000;
  double wt_capex = 1400000;  ///< F/kW
  double wt_life = 20;
  double wt_om = 25000;
  double bat_e_capex = 180000;  ///< F/kWh of the battery
  double bat_p_capex = 90000;   ///< F/kW of its converter
  double bat_life = 10;
  double conv_life = 12;
  double bat_om = 3000;      ///< F/kWh
  double dg_capex = 350000;  ///< F/kW
  double dg_life_years = 8;
  double dg_om_hour = 4;              ///< F for each kW of the running sets and hour
  double fuel_price = 800;            ///< F/L
  double grid_connection = 15000000;  ///< F, once
  Series grid_import{110.0};          ///< F/kWh for each hour, again from the start at its end
  Series grid_export{40.0};
  double voll = 2000;      ///< F/kWh not served
  double discount = 0.08;  ///< for each year, as escalation
  double years = 20;
  double escalation = 0;  ///< of the price of replacements
};

/// One row for each typical day, one value for each of its hours.
using Days = std::vector<Series>;

struct SizingProblem {
  Days load;
  Series weights;  ///< days of the year that each typical day stands for
  Days pv_pu;      ///< kW for each kWp; empty without sun. Below 0 counts as 0, as for the wind
  Days wt_pu;      ///< kW for each kW of a turbine; empty without wind
  double wt_unit_kw = 10;
  double dg_unit_kw = 50;
  double dg_p_min_pu = 0.3;  ///< lowest power of a running set
  double dg_f0 = 0.08145;    ///< L/h of fuel for each kW of the running sets
  double dg_f1 = 0.246;      ///< L of fuel for each kWh
  Costs costs;
  double pv_max = 5000;
  int wt_max_units = 20;
  double bat_e_max = 10000;
  double bat_p_max = 5000;
  int dg_max_units = 10;
  double eta_ch = 0.95;
  double eta_dis = 0.95;
  double soc_min = 0.1;  ///< of the battery's energy
  double soc_max = 1;
  double bat_deg = 0;         ///< F/kWh discharged
  std::string grid = "none";  ///< "none", "optional", or "fixed" for one that is built in any case
  double grid_p_max = 1000;
  double min_renewable = 0;   ///< least share of the energy served
  double max_unserved = 0;    ///< largest share of the load
  double reserve_frac = 0.1;  ///< spinning reserve, of the load of each hour
  /// Sizes that are given: "pv", "wt_n", "bat_e", "bat_p", "dg_n".
  OrderedMap<std::string, double> fixed;
  double grid_export_max = 0;
  /// Factor on the sun, factor on the wind and weight of a bad day that is made from the darkest;
  /// empty for none.
  Series stress_day = {0.25, 0.4, 10};
  std::optional<double> firm_margin;  ///< of firm power above the highest load
};

struct SizingResult {
  struct Sizes {
    double pv_kwc = 0;
    double wt_n = 0;
    double wt_unit_kw = 0;
    double bat_kwh = 0;
    double bat_kw = 0;
    double dg_n = 0;
    double dg_unit_kw = 0;
    bool grid = false;
  };

  Sizes sizes;
  std::string status;  ///< holds "Optimal" when no plant costs less, but for the gap
  double annual_cost = 0;
  double npc = 0;        ///< all costs of the project at today's value
  double lcoe = 0;       ///< F/kWh served
  Indicators breakdown;  ///< of the annual cost
  Indicators kpi;
  /// Operation of each typical day, the bad day last. Imports and exports only with a grid.
  OrderedMap<std::string, Days> series;
  Series weights;

  /// One line for the user.
  std::string summary() const;
};

struct SizingOptions {
  double time_limit = 120;  ///< s; less where the calculation has to be done sooner
  double gap = 0.002;       ///< relative, between the cost and the least one that is possible
};

/// Throws a ValueError for values that do not fit together, and an InfeasibleError when no plant
/// within the limits serves the load.
SizingResult solve_sizing(const SizingProblem& problem, const SizingOptions& options = {});

}  // namespace der
