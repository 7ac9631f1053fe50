#include "bridge/studies/dispatch.h"

#include "base/error.h"
#include "base/texts.h"
#include "base/units.h"
#include "bridge/drawing/site.h"
#include "bridge/drawing/strict.h"
#include "circuit/equipment.h"

namespace {

using namespace der::dispatch;

// The generating set that stands in the grid's place.
DrawnUnit<Genset> reference_genset(Dipole& slack) {
  const auto rating = strict::number_if_set(slack, "Sn");
  if (!rating) {
    throw refusal(texts::format("%s : puissance Sn (MVA) du groupe de référence manquante",
                                {slack.described()}));
  }
  Genset genset{.name = slack.name.value_or(""), .p_rated = kilo * *rating};
  genset.p_min_pu = strict::number(slack, "Pmin", genset.p_min_pu);
  genset.fuel_price = strict::number(slack, "fuelPrice", genset.fuel_price);
  return {&slack, std::move(genset)};
}

std::string section_of(Network& network, const DispatchResult& result) {
  SeriesByName series;
  for (const char* name : {"load", "unused", "grid_import", "grid_export", "shed", "curtail",
                           "shift_down", "shift_up"}) {
    if (const Series* kw = result.series.find(name)) series[name] = scaled(*kw, 1e-3);
  }
  Indicators kpi = result.kpi;
  for (const auto& [item, cost] : result.breakdown) kpi["coût " + item] = cost;
  return kpi_section(network, "dispatch", result.cost, kpi, series, result.status);
}

}  // namespace

std::string solve_dispatch(Network& network, const Request& request) {
  const Topology topology(network);
  Site site(topology, request);
  Dipole& slack = *topology.slack_dipole;
  const bool on_grid = equipment::der_type(slack, "grid") != "diesel";
  if (!on_grid) site.add(reference_genset(slack));
  site.problem.reserve_load_frac = strict::number(request, "reserve", 0.1);
  site.problem.reserve_ren_frac = strict::number(request, "reserve-ren", 0.2);
  if (on_grid) site.problem.grid = site.grid(request);
  const DispatchResult result = der::dispatch::solve_dispatch(site.problem, {.same_names = true});
  site.show(result.schedule);
  if (on_grid) slack.out_tags = {{"Pt", scaled(exchange(result.schedule), 1e-3)}};
  return section_of(network, result);
}
