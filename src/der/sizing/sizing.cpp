#include "der/sizing/sizing.h"

#include <cmath>

#include "base/numbers.h"
#include "der/sizing/finance.h"
#include "der/sizing/least_cost.h"
#include "der/sizing/plant.h"

namespace der {
namespace {

using milp::Indices;
using milp::Solution;
using sizing::Hours;
using sizing::Plant;

constexpr double co2_of_fuel = 0.00268;  // t/L
constexpr double co2_of_grid = 0.0006;   // t/kWh

SizingResult::Sizes sizes_of(const SizingProblem& problem, const Plant& plant,
                             const Solution& solution) {
  const auto size = [&](const Indices& column) {
    return column.empty() ? 0.0 : std::max(0.0, solution.x[column.front()]);
  };
  return {.pv_kwc = size(plant.pv),
          .wt_n = std::round(size(plant.wt_n)),
          .wt_unit_kw = problem.wt_unit_kw,
          .bat_kwh = size(plant.bat_e),
          .bat_kw = size(plant.bat_p),
          .dg_n = std::round(size(plant.dg_n)),
          .dg_unit_kw = problem.dg_unit_kw,
          .grid = size(plant.grid) > 0.5};
}

/// What a plant does in a year.
struct Year {
  Year(const SizingProblem& problem, const Hours& hours, const Plant& plant,
       const Solution& solution);

  double demand, unserved, served;        // kWh
  double pv, wt, dg, imported, exported;  // kWh
  double set_hours;                       // of all gensets together
  double fuel;                            // L
  double purchases, sales;                // F, sales below 0
};

Year::Year(const SizingProblem& problem, const Hours& hours, const Plant& plant,
           const Solution& solution) {
  const auto total = [&](const Indices& columns) {
    return columns.empty() ? 0.0 : hours.year(solution.values(columns));
  };
  demand = hours.year(hours.load);
  unserved = total(plant.shed);
  served = demand - unserved;
  if (served < 1e-6 * demand) served = 0;  // what rounding leaves
  pv = total(plant.p_pv);
  wt = total(plant.p_wt);
  dg = total(plant.p_dg);
  imported = total(plant.gi);
  exported = total(plant.ge);
  set_hours = total(plant.n_on);
  fuel = problem.dg_f0 * problem.dg_unit_kw * set_hours + problem.dg_f1 * dg;
  const auto cost = [&](const Indices& columns) {
    double sum = 0;
    for (const int column : columns) sum += plant.model.cost[column] * solution.x[column];
    return sum;
  };
  purchases = cost(plant.gi);
  sales = cost(plant.ge);
}

Indicators breakdown_of(const SizingProblem& problem, const Plant& plant,
                        const SizingResult::Sizes& sizes, const Year& year) {
  const Costs& c = problem.costs;
  const auto each = [&](const Indices& size) { return plant.model.cost[size.front()]; };
  Indicators breakdown = {
      {"PV", sizes.pv_kwc * each(plant.pv)},
      {"éolien", sizes.wt_n * each(plant.wt_n)},
      {"batteries", sizes.bat_kwh * each(plant.bat_e) + sizes.bat_kw * each(plant.bat_p)},
      {"groupes (investissement)", sizes.dg_n * each(plant.dg_n)},
      {"carburant", year.fuel * c.fuel_price},
      {"E&M groupes", year.set_hours * sizes.dg_unit_kw * c.dg_om_hour},
      {"énergie non distribuée", year.unserved * c.voll},
  };
  if (problem.grid != "none") {
    breakdown["raccordement"] = sizes.grid ? each(plant.grid) : 0.0;
    breakdown["achats réseau"] = year.purchases;
    breakdown["ventes réseau"] = year.sales;
  }
  return breakdown;
}

Indicators indicators_of(const Hours& hours, const SizingResult::Sizes& sizes, const Year& year,
                         double gap) {
  const double available =
      hours.year(hours.sun) * sizes.pv_kwc + hours.year(hours.wind) * sizes.wt_n * sizes.wt_unit_kw;
  const double bought_or_burnt = year.dg + year.imported;
  return {
      {"énergie demandée (kWh/an)", year.demand},
      {"énergie servie (kWh/an)", year.served},
      {"production PV (kWh/an)", year.pv},
      {"production éolienne (kWh/an)", year.wt},
      {"production groupes (kWh/an)", year.dg},
      {"achats réseau (kWh/an)", year.imported},
      {"ventes réseau (kWh/an)", year.exported},
      {"écrêtement (kWh/an)", available - year.pv - year.wt},
      {"carburant (L/an)", year.fuel},
      {"CO2 (t/an)", co2_of_fuel * year.fuel + co2_of_grid * year.imported},
      {"part renouvelable (%)", year.served > 0 ? 100 * (1 - bought_or_burnt / year.served) : 0.0},
      {"énergie non distribuée (%)", year.demand > 0 ? 100 * (1 - year.served / year.demand) : 0.0},
      {"écart d'optimalité (%)", 100 * gap},
  };
}

}  // namespace

SizingResult solve_sizing(const SizingProblem& problem, const SizingOptions& options) {
  const Hours hours(problem);
  Plant plant(problem, hours);
  const Solution solution = sizing::least_cost(problem, hours, plant, options);

  SizingResult result{.sizes = sizes_of(problem, plant, solution), .status = solution.status};
  const Year year(problem, hours, plant, solution);
  result.breakdown = breakdown_of(problem, plant, result.sizes, year);
  for (const auto& [item, cost] : result.breakdown) result.annual_cost += *cost.number();
  result.npc = result.annual_cost / finance::crf(problem.costs.discount, problem.costs.years);
  result.lcoe = finance::lcoe(result.annual_cost, year.served);
  result.kpi = indicators_of(hours, result.sizes, year, solution.gap);

  const auto report = [&](const char* name, const Indices& columns) {
    if (!columns.empty()) result.series[name] = hours.by_day(solution.values(columns));
  };
  report("p_pv", plant.p_pv);
  report("p_wt", plant.p_wt);
  report("pc", plant.pc);
  report("pd", plant.pd);
  report("soc", plant.soc);
  report("p_dg", plant.p_dg);
  report("shed", plant.shed);
  report("gi", plant.gi);
  report("ge", plant.ge);
  result.series["load"] = hours.by_day(hours.load);
  result.weights = hours.day_weights;
  return result;
}

std::string SizingResult::summary() const {
  using numbers::fixed;
  const double renewable = kpi.at("part renouvelable (%)").number().value_or(0);
  return "PV " + fixed(sizes.pv_kwc, 1) + " kWc, éolien " + fixed(sizes.wt_n, 0) + " × " +
         fixed(sizes.wt_unit_kw, 0) + " kW, batteries " + fixed(sizes.bat_kwh, 0) + " kWh / " +
         fixed(sizes.bat_kw, 0) + " kW, groupes " + fixed(sizes.dg_n, 0) + " × " +
         fixed(sizes.dg_unit_kw, 0) + " kW, réseau " + (sizes.grid ? "oui" : "non") +
         " ; coût annuel " + fixed(annual_cost / 1e6, 2) + " MF, VAN des coûts " +
         fixed(npc / 1e6, 1) + " MF, LCOE " + fixed(lcoe, 0) + " F/kWh, renouvelable " +
         fixed(renewable, 1) + " %";
}

}  // namespace der
