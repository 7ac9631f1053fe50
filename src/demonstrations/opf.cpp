/*
 * Optimises a day on the feeder of 33 buses with a genset, a battery and two photovoltaic plants,
 * then prints the cost and the losses. For comparison it adds up the losses of the same feeder
 * without units. The comparison holds only while both sides use the same feeder and load profile.
 */
#include "der/opf/opf.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/texts.h"
#include "demonstrations/cases.h"
#include "demonstrations/demonstrations.h"
#include "demonstrations/output.h"
#include "demonstrations/profiles.h"
#include "demonstrations/stopwatch.h"
#include "der/feeder/loadflow3ph.h"

namespace {

using numbers::fixed;

der::OPFProblem feeder_with_units() {
  const Series sun = profiles::pv_power(profiles::clear_sky_ghi(), profiles::ambient_temperature(),
                                        {.p_stc_kw = 750});
  Series price(24, 100);
  // Hours 18 to 22 cost 160 instead of 100, which gives the battery a reason to shift energy.
  std::fill(price.begin() + 18, price.begin() + 23, 160);
  // Buses 18, 25 and 33 each end a branch of the feeder. With its nominal loads and no units the
  // voltage falls to 0.9131 pu at bus 18, below the limit of 0.93 set here.
  return {.feeder = cases::ieee33(),
          .load_profile = profiles::residential_load(),
          .price_import = price,
          .v_min = 0.93,
          .gensets = {{.bus = "25", .p_rated = 600, .fuel_price = 700, .name = "DG25"}},
          .storages = {{.bus = "30", .e_kwh = 1500, .p_max = 500, .name = "BESS30"}},
          .renewables = {{.bus = "18", .p_avail = sun, .s_kva = 900, .name = "PV18"},
                         {.bus = "33", .p_avail = sun, .s_kva = 900, .name = "PV33"}}};
}

// Energy lost in a day without any unit, kWh.
double losses_without_units() {
  double losses = 0;
  for (const double scale : profiles::residential_load()) {
    // One load flow for each hour; as a step lasts one hour, the sum of losses in kW is already in
    // kWh.
    losses += der::loadflow3ph::solve(cases::ieee33(), {.load_scale = scale}).losses().real();
  }
  return losses;
}

}  // namespace

// Draws no figure, but keeps the parameter so that its signature fits the table of demonstrations.
void demo_opf(const std::string&) {
  print("== OPF économique multi-période (IEEE 33, DistFlow + pertes linéaires par morceaux) ==");
  const der::OPFProblem problem = feeder_with_units();
  const Stopwatch stopwatch;
  const der::OPFResult result = der::solve_opf(problem);
  const auto kpi = [&](const char* name) { return *result.kpi.at(name).number(); };
  // The time is read before the reference is computed, so it covers the optimisation alone.
  print(texts::format(
      "  résolu en %s s (%s linéarisations) : coût %s MF/jour ; pertes %s kWh (AC) ; écart "
      "DistFlow/AC max %s % ; Vmin AC %s pu",
      {fixed(stopwatch.seconds(), 1), fixed(kpi("itérations"), 0), fixed(result.cost / 1e6, 2),
       fixed(kpi("pertes AC (kWh)"), 0), fixed(kpi("écart max pertes DistFlow/AC (%)"), 2),
       fixed(kpi("Vmin AC (pu)"), 4)}));
  print("  référence sans DER : pertes " + fixed(losses_without_units(), 0) + " kWh/jour");
}
