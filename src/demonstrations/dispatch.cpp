/*
 * Plans one day of a microgrid twice, first on its own and then with a link to the grid, and
 * compares the costs. Both runs share one problem, to which only the link is added in between. The
 * figure shows the first plan, and reads its units by position, so it depends on the order in
 * which island() lists them.
 */
#include "der/dispatch/dispatch.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/texts.h"
#include "demonstrations/demonstrations.h"
#include "demonstrations/figure.h"
#include "demonstrations/output.h"
#include "demonstrations/profiles.h"

namespace {

using namespace der::dispatch;
using numbers::fixed;

// The load peaks at 200 kW while the gensets are rated 160 kW together, so the peak also needs the
// sun, the battery, or demand that is shifted or curtailed.
DispatchProblem island() {
  const Series sun = profiles::pv_power(profiles::clear_sky_ghi(), profiles::ambient_temperature(),
                                        {.p_stc_kw = 250});
  return {.demand = {.load = profiles::residential_load(200),
                     .curtail_max_frac = 0.1,
                     .shift_max_frac = 0.1},
          .gensets = {{.name = "DG1", .p_rated = 100, .min_up = 3, .min_down = 2},
                      {.name = "DG2", .p_rated = 60, .min_up = 3}},
          .storages = {{.name = "BESS", .e_kwh = 300, .p_ch_max = 100, .p_dis_max = 100}},
          .renewables = {{.name = "PV", .p_avail = sun}}};
}

GridLink grid() {
  Series price(24, 110);
  // Fills the hours 19 to 22, since the end is exclusive: the dear period runs from 19:00 to
  // 23:00, as the text printed by demo_dispatch() says.
  std::fill(price.begin() + 19, price.begin() + 23, 160);
  return {.price_import = price, .price_export = {40}, .p_import_max = 150, .p_export_max = 100};
}

std::string indicator(const DispatchResult& result, const char* name, int decimals) {
  // The name has to match the key in the result exactly, accents and unit included.
  return fixed(result.kpi.at(name).number().value(), decimals);
}

// What a series of the plan gives at an hour; 0 when the problem has nothing of the kind.
double at(const Series& series, std::size_t hour) { return series.empty() ? 0 : series[hour]; }

Series accepted_demand(const Schedule& plan, Series demand) {
  for (std::size_t hour = 0; hour < demand.size(); ++hour) {
    // Energy shifted into an hour adds to its demand, energy shifted away or curtailed takes from
    // it: 200 kW with 20 shifted away and 10 curtailed leaves 170.
    demand[hour] += at(plan.shift_up, hour) - at(plan.shift_down, hour) - at(plan.curtail, hour);
  }
  return demand;
}

// The supply in layers, the charging battery below them, and the demand before and after it gave
// way.
figures::Panel balance(const Series& hours, const Schedule& plan, const Series& demand) {
  const Series nothing(hours.size(), 0);
  // gnuplot keeps settings from one panel to the next, so the range and ticks set here also serve
  // the panel of the battery's charge.
  figures::Panel panel{
      .y_label = "kW",
      .settings =
          "set xrange [0:24]\nset xtics 3\nset tmargin at screen 0.9\n"
          "set key at graph 0, graph 1.01 left bottom Left reverse vertical maxrows 2 "
          "width -19 samplen 1.5 font ',7'\n"};
  // Hourly values pass through held() and are drawn as steps; `base` is widened with them, so
  // areas keep both edges aligned.
  const auto add = [&](const Series& y, const std::string& label, const std::string& style,
                       const Series& base = {}) {
    panel.curves.push_back(figures::held({hours, y, label, style, base}));
  };
  Series below = nothing;
  // Each layer fills the area from the sum so far to the sum with its own power: after 50 kW of
  // PV, 80 kW from DG1 fill from 50 to 130. The order of the calls is the order of the stack.
  const auto add_layer = [&](const std::string& label, const Series& power) {
    Series above = below;
    for (std::size_t hour = 0; hour < above.size(); ++hour) above[hour] += power[hour];
    add(above, label, "filledcurves", below);
    below = above;
  };
  add_layer("PV", plan.renewables[0]);
  add_layer("DG1", plan.gensets[0].p);
  add_layer("DG2", plan.gensets[1].p);
  add_layer("décharge", plan.storages[0].pd);
  // Charging is negated to hang below zero, apart from the supply.
  add(scaled(plan.storages[0].pc, -1), "charge batterie", "filledcurves linecolor '#9b59b6'",
      nothing);
  add(demand, "demande initiale", "lines linecolor 'black' dashtype 3");
  add(accepted_demand(plan, demand), "demande après report/effacement", "lines linecolor 'black'");
  add(nothing, "", "lines linecolor 'black' linewidth 0.5");
  return panel;
}

figures::Figure figure(const Schedule& plan, const Series& demand) {
  Series hours;
  // Hours 0 to 23 are starting points; held() extends the last one to 24, where the axis ends.
  for (int hour = 0; hour < 24; ++hour) hours.push_back(hour);
  return {.height_px = 660,
          .x_label = "heure",
          .panels = {balance(hours, plan, demand),
                     {"SOC (kWh)", {figures::held({hours, plan.storages[0].soc})}}}};
}

}  // namespace

void demo_dispatch(const std::string& plots) {
  print("== Gestion économique d'un micro-réseau (MILP, 24 h) ==");
  DispatchProblem problem = island();
  const DispatchResult islanded = solve_dispatch(problem);
  print(texts::format(
      "  îloté : coût %s kF/jour, %s F/kWh, carburant %s L, renouvelable %s %",
      {fixed(islanded.cost / 1000, 1), indicator(islanded, "coût moyen (F/kWh)", 0),
       indicator(islanded, "carburant (L)", 0), indicator(islanded, "part renouvelable (%)", 1)}));
  // Set only after the first solve, which has to see the problem without a grid.
  problem.grid = grid();
  const DispatchResult connected = solve_dispatch(problem);
  print(texts::format(
      "  raccordé (heures de pointe 19-23 h à 160 F/kWh) : %s kF/jour, %s F/kWh",
      {fixed(connected.cost / 1000, 1), indicator(connected, "coût moyen (F/kWh)", 0)}));
  if (plots.empty()) return;
  figures::save(figure(islanded.schedule, problem.demand.load), plots, "dispatch_microreseau.png");
}
