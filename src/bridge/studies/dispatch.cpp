#include "bridge/studies/dispatch.h"

#include "base/texts.h"
#include "bridge/drawing/economics.h"
#include "bridge/drawing/error.h"
#include "bridge/drawing/strict.h"
#include "bridge/drawing/units.h"
#include "circuit/equipment.h"

namespace {

using namespace der::dispatch;

constexpr double kilo = 1000;

std::vector<Dipole*> fleets_of(const Topology& topology) {
  std::vector<Dipole*> fleets;
  for (Dipole* dipole : topology.bus_dipoles) {
    if (special(*dipole) == Special::ev) fleets.push_back(dipole);
  }
  return fleets;
}

// What the buses consume without vehicles and capacitor banks, kW.
double consumption(const Topology& topology) {
  double kw = 0;
  for (const Dipole* dipole : topology.bus_dipoles) {
    if (!special(*dipole)) kw += kilo * dipole->Pload;
  }
  return kw;
}

// The generating set that stands in the grid's place.
GensetEntry reference_genset(Dipole& slack) {
  const auto rating = strict::number_if_set(slack, "Sn");
  if (!rating) {
    throw BridgeError(
        texts::format("%s : puissance Sn (MVA) du groupe de référence manquante", {slack.text()}));
  }
  return {.dipole = &slack,
          .name = slack.name.value_or(""),
          .p_rated = kilo * *rating,
          .p_min_pu = strict::number(slack, "Pmin", 0.3),
          .fuel_price = strict::number(slack, "fuelPrice", 800),
          .start_cost = Genset().start_cost};
}

void add_components(DispatchProblem& problem, const Components& components) {
  for (const GensetEntry& entry : components.gensets) {
    problem.gensets.push_back({.name = entry.name,
                               .p_rated = entry.p_rated,
                               .p_min_pu = entry.p_min_pu,
                               .fuel_price = entry.fuel_price,
                               .start_cost = entry.start_cost});
  }
  for (const StorageEntry& entry : components.storages) {
    problem.storages.push_back({.name = entry.name,
                                .e_kwh = entry.e_kwh,
                                .p_ch_max = entry.p_kw,
                                .p_dis_max = entry.p_kw,
                                .soc0 = entry.soc0});
  }
  for (const RenewableEntry& entry : components.renewables) {
    problem.renewables.push_back({.name = entry.name, .p_avail = entry.available});
  }
}

std::string section_of(const DispatchResult& result) {
  SeriesByName series;
  for (const char* name :
       {"load", "grid_import", "grid_export", "shed", "curtail", "shift_down", "shift_up"}) {
    if (const Series* kw = result.series.find(name)) series[name] = scaled(*kw, 1e-3);
  }
  Indicators kpi = result.kpi;
  for (const auto& [item, cost] : result.breakdown) kpi["coût " + item] = cost;
  return kpi_section("dispatch", result.cost, kpi, series, result.status);
}

}  // namespace

std::string solve_dispatch(Network& network, const Request& request) {
  const Topology topology(network);
  const EconomicHeader header = econ_header(request);
  Components units = components(topology, header.steps());
  const std::vector<Dipole*> fleets = fleets_of(topology);
  Dipole& slack = *topology.slack_dipole;
  const bool on_grid = equipment::text(slack, "derType", "grid") != "diesel";
  if (!on_grid) units.gensets.push_back(reference_genset(slack));

  DispatchProblem problem;
  problem.demand.load = scaled(header.load_profile, consumption(topology));
  problem.demand.curtail_max_frac = strict::number(request, "curtail-max", 0);
  problem.demand.shift_max_frac = strict::number(request, "shift-max", 0);
  problem.dt_h = header.dt_h;
  problem.reserve_load_frac = strict::number(request, "reserve", problem.reserve_load_frac);
  problem.reserve_ren_frac = strict::number(request, "reserve-ren", problem.reserve_ren_frac);
  add_components(problem, units);
  for (const Dipole* fleet : fleets) problem.ev_fleets.push_back(ev_fleet(*fleet));
  if (on_grid) {
    problem.grid = {.price_import = header.price_import,
                    .price_export = header.price_export,
                    .p_import_max = import_max(request, problem),
                    .p_export_max = kilo * strict::number(request, "p-export-max", 0)};
  }
  const DispatchResult result = der::dispatch::solve_dispatch(problem, {.same_names = true});

  const Schedule& plan = result.schedule;
  set_profiles(units, plan);
  for (std::size_t k = 0; k < fleets.size(); ++k) {
    const auto& [evc, evd] = plan.ev_fleets[k];
    fleets[k]->out_tags = {{"Pt", scaled(difference(evd, evc), 1e-3)}};
  }
  if (on_grid) {
    slack.out_tags = {{"Pt", scaled(difference(plan.grid_import, plan.grid_export), 1e-3)}};
  }
  return section_of(result);
}
