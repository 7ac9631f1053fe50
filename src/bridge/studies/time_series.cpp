#include "der/feeder/time_series.h"

#include <algorithm>
#include <utility>

#include "base/error.h"
#include "bridge/drawing/megawatts.h"
#include "bridge/drawing/profile.h"
#include "bridge/drawing/results.h"
#include "bridge/studies/feeder_studies.h"
#include "request/answer_format.h"

using answer_format::append_line;
using answer_format::fmt;
using der::loadflow3ph::TimeSeries;

namespace {

std::string section_of(const TimeSeries& series, double dt_h) {
  const std::pair<const char*, Series> rows[] = {
      {"V-min", series.v_min},
      {"V-max", series.v_max},
      {"P-losses", megawatts(series.p_loss)},
      {"Q-losses", megawatts(series.q_loss)},
      {"P-source", megawatts(series.p_source)},
      {"Q-source", megawatts(series.q_source)},
      {"loading-max", series.loading_max},
  };
  std::string section = "<timeSeries>\n";
  append_line(section, "time-step", fmt(dt_h));
  append_line(section, "steps", std::to_string(series.v_min.size()));
  for (const auto& [tag, values] : rows) {
    append_line(section, tag, answer_format::list(values));
  }
  append_line(section, "energy-losses", fmt(series.energy_loss_kwh / 1000));
  append_line(section, "energy-source", fmt(series.energy_source_kwh / 1000));
  append_line(section, "hours-overvoltage", fmt(series.hours_overvoltage));
  append_line(section, "hours-undervoltage", fmt(series.hours_undervoltage));
  return section += "</timeSeries>\n";
}

// Gives every bus dipole the series of its voltage, and of the unit that it stands for.
void write_series(const Topology& topology, const DrawnFeeder& drawn, const TimeSeries& series) {
  for (Dipole* dipole : topology.bus_dipoles) {
    const int node = *dipole->getBusIndex();
    const auto bus = drawn.buses[node];
    Series kv;
    for (const Series& buses : series.v_bus_pu) {
      kv.push_back(bus ? buses[*bus] * topology.kv[node] : 0);
    }
    dipole->out_tags = {{"Vt", std::move(kv)}};
  }
  for (std::size_t k = 0; k < drawn.units.size(); ++k) {
    const TimeSeries::Unit& unit = series.units[k];
    auto& tags = drawn.units[k]->out_tags;
    tags["Pt"] = megawatts(unit.p);
    tags["Qt"] = megawatts(unit.q);
    tags["energy"] = unit.energy_kwh / 1000;
    tags["energy-curtailed"] = unit.energy_curt_kwh / 1000;
  }
}

}  // namespace

std::string solve_time_series(Network& network, const Request& request) {
  const Topology topology(network);
  const std::optional<Series> factors = load_profile(request);
  if (!factors) {
    throw refusal("<load-profile> (coefficients des charges, un par pas) manquant");
  }
  const double dt_h = time_step(request);
  const DrawnFeeder drawn = to_feeder(topology, {.steps = Steps{factors->size(), dt_h}});
  const TimeSeries series = der::loadflow3ph::time_series(
      drawn.feeder, *factors,
      {.der_profiles = {drawn.available.begin(), drawn.available.end()}, .dt_h = dt_h});
  show_load_flow(topology, drawn, *std::ranges::max_element(*factors));
  write_series(topology, drawn, series);
  return section_of(series, dt_h);
}
