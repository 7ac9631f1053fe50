#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/texts.h"
#include "demonstrations/cases.h"
#include "demonstrations/demonstrations.h"
#include "demonstrations/figure.h"
#include "demonstrations/output.h"
#include "demonstrations/profiles.h"
#include "der/feeder/hosting_capacity.h"
#include "der/feeder/time_series.h"

namespace {

using numbers::fixed;

constexpr const char* plant_node = "N5";

struct Mode {
  std::string name;
  std::string label;
  std::string style;  // shows a curve that lies below the next one
};

const Mode modes[] = {{"pf", "cos φ = 1", "lines"},
                      {"volt_var", "Q(V)", "lines linewidth 4"},
                      {"vv_vw", "Q(V) + P(V)", "lines"}};

double largest(const Series& values) { return *std::max_element(values.begin(), values.end()); }

double largest_unbalance(const der::LoadFlowResult& result) {
  double largest = 0;
  for (const double vuf : result.vuf_pct) largest = std::fmax(largest, vuf);  // NaN is left out
  return largest;
}

der::Feeder feeder_without_units() {
  der::Feeder feeder = cases::lv_feeder_unbalanced();
  feeder.ders.clear();
  return feeder;
}

// A day of the feeder with a photovoltaic plant at its end.
der::loadflow3ph::TimeSeries day_with(double p_stc, const std::string& mode) {
  der::Feeder feeder = feeder_without_units();
  feeder.add_der(
      {.bus = plant_node, .s_kva = 1.1 * p_stc, .control = {.mode = mode}, .name = "PV5"});
  const Series available = profiles::pv_power(profiles::clear_sky_ghi(),
                                              profiles::ambient_temperature(), {.p_stc_kw = p_stc});
  return der::loadflow3ph::time_series(feeder, profiles::residential_load(0.3),
                                       {.der_profiles = {available}});
}

void print_day(double p_stc, std::string mode, const der::loadflow3ph::TimeSeries& day) {
  mode.resize(8, ' ');
  print(texts::format(
      "  QSTS 24 h, PV %s kWc au noeud %s, commande %s: Vmax = %s pu, pertes = %s kWh, "
      "surtension %s h, PV écrêté %s kWh",
      {fixed(p_stc, 0), plant_node, mode, fixed(largest(day.v_max), 4),
       fixed(day.energy_loss_kwh, 1), fixed(day.hours_overvoltage, 0),
       fixed(day.units[0].energy_curt_kwh, 1)}));
}

}  // namespace

void demo_static(const std::string& plots) {
  using namespace der::loadflow3ph;
  print("== Régime statique ==");
  print("IEEE 33 noeuds : " + solve(cases::ieee33()).summary());
  const der::LoadFlowResult unbalanced = solve(cases::lv_feeder_unbalanced());
  print("Départ BT 400 V déséquilibré : " + unbalanced.summary());
  print("  déséquilibre max VUF = " + fixed(largest_unbalance(unbalanced), 2) + " %");
  const double capacity = hosting_capacity(feeder_without_units(), plant_node);
  print(texts::format(
      "  capacité d'accueil PV au noeud %s (sans autre PV, cos φ = 1, charge 30 %) : %s kW",
      {plant_node, fixed(capacity, 0)}));

  const double p_stc = 10 * std::nearbyint(capacity * 1.5 / 0.85 / 10);
  figures::Panel voltage{.y_label = "V (pu)",
                         .settings = "set xrange [0:23]\nset xtics 3\nset key left Left reverse\n"};
  figures::Panel reactive{.y_label = "kvar", .settings = "set key bottom\n"};
  Series hours;
  for (int hour = 0; hour < 24; ++hour) hours.push_back(hour);
  for (const Mode& mode : modes) {
    const TimeSeries day = day_with(p_stc, mode.name);
    print_day(p_stc, mode.name, day);
    voltage.curves.push_back({hours, day.v_max, "Vmax, " + mode.label, mode.style});
    reactive.curves.push_back({hours, day.units[0].q, "Q PV, " + mode.label, mode.style});
  }
  if (plots.empty()) return;
  voltage.curves.push_back({{0, 23}, {1.05, 1.05}, "", "lines dashtype 2 linecolor 'dark-grey'"});
  figures::save({.height_px = 660, .x_label = "heure", .panels = {voltage, reactive}}, plots,
                "statique_qsts.png");
}
