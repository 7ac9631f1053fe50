#include <algorithm>
#include <cmath>
#include <limits>

#include "der/dispatch/programme.h"
#include "der/dispatch/totals.h"

namespace der::dispatch {
namespace {

double served_energy(const Totals& totals) {
  const Schedule& s = totals.schedule;
  double demanded = 0;
  for (const double load : s.load) demanded += std::max(load, 0.0) * totals.problem.dt_h;
  const double served = demanded - totals.energy(s.shed) - totals.energy(s.curtail);
  // What rounding leaves of a load that is shed must not divide the cost.
  return std::abs(served) < 1e-6 * std::abs(demanded) ? 0 : served;
}

void add_vehicles(const Totals& totals, Indicators& kpi) {
  for (std::size_t k = 0; k < totals.problem.ev_fleets.size(); ++k) {
    const EVFleet& fleet = totals.problem.ev_fleets[k];
    const auto& [evc, evd] = totals.schedule.ev_fleets[k];
    const double charged = totals.energy(evc);
    kpi["énergie de recharge " + fleet.name + " (kWh)"] = charged;
    if (fleet.mode == "v2g") kpi["énergie V2G " + fleet.name + " (kWh)"] = totals.energy(evd);
    if (!totals.problem.grid) continue;
    const Series& price = totals.problem.grid->price_import;
    kpi["coût moyen de recharge " + fleet.name + " (F/kWh)"] =
        (totals.value(evc, price) - totals.value(evd, price)) / std::max(charged, 1e-9);
  }
}

void add_demand_response(const Totals& totals, Indicators& kpi) {
  if (!totals.problem.dr_request) return;
  const double requested = totals.energy(*totals.problem.dr_request);
  const double delivered = totals.energy(totals.schedule.dr_delivered);
  kpi["effacement demandé (kWh)"] = requested;
  kpi["effacement réalisé (kWh)"] = delivered;
  kpi["taux de réalisation de l'effacement (%)"] =
      requested != 0 ? 100 * delivered / requested : 100;
}

void add_exchange_programme(const Totals& totals, Indicators& kpi) {
  if (!totals.problem.vpp_target) return;
  const Schedule& s = totals.schedule;
  double largest = 1;
  for (const double power : *totals.problem.vpp_target)
    largest = std::max(largest, std::abs(power));
  int kept = 0;
  for (std::size_t t = 0; t < s.load.size(); ++t) {
    if (s.vpp_dev_plus[t] + s.vpp_dev_minus[t] < 0.001 * largest) ++kept;
  }
  kpi["écart au programme (kWh)"] = totals.energy(s.vpp_dev_plus) + totals.energy(s.vpp_dev_minus);
  kpi["respect du programme (%)"] = 100.0 * kept / static_cast<double>(s.load.size());
}

}  // namespace

Indicators indicators_of(const DispatchProblem& problem, const Schedule& schedule, double cost) {
  const Totals totals{problem, schedule};
  const double served = served_energy(totals);
  double fuel = 0;
  double bought = totals.energy(schedule.grid_import);  // or made from fuel
  for (std::size_t k = 0; k < problem.gensets.size(); ++k) {
    fuel += totals.fuel(k);
    bought += totals.energy(schedule.gensets[k].p);
  }
  double not_taken = 0;
  for (std::size_t k = 0; k < problem.renewables.size(); ++k) {
    not_taken +=
        totals.energy(problem.renewables[k].p_avail) - totals.energy(schedule.renewables[k]);
  }
  Indicators kpi;
  kpi["énergie servie (kWh)"] = served;
  kpi["carburant (L)"] = fuel;
  kpi["CO2 (kg)"] = totals.co2();
  kpi["écrêtement renouvelable (kWh)"] = not_taken;
  kpi["part renouvelable (%)"] = served != 0 ? 100 * (1 - bought / served) : 0.0;
  kpi["coût moyen (F/kWh)"] =
      served != 0 ? cost / served : std::numeric_limits<double>::quiet_NaN();
  kpi["énergie non distribuée (kWh)"] = totals.energy(schedule.shed);
  for (std::size_t k = 0; k < problem.storages.size(); ++k) {
    const Storage& storage = problem.storages[k];
    kpi["cycles " + storage.name] = totals.energy(schedule.storages[k].pd) /
                                    (storage.e_kwh * (storage.soc_max - storage.soc_min));
  }
  add_vehicles(totals, kpi);
  if (!schedule.reserve_offer.empty()) {
    kpi["réserve vendue (kWh·h)"] = totals.energy(schedule.reserve_offer);
  }
  add_demand_response(totals, kpi);
  add_exchange_programme(totals, kpi);
  return kpi;
}

}  // namespace der::dispatch
