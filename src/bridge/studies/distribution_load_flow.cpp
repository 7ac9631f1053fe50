#include "bridge/drawing/results.h"
#include "bridge/drawing/strict.h"
#include "bridge/studies/feeder_studies.h"
#include "request/answer_format.h"

using answer_format::append_line;
using answer_format::fmt;

std::string solve_distribution_lf(Network& network, const Request& request) {
  const Topology topology(network);
  const DrawnFeeder drawn = to_feeder(topology);
  const der::LoadFlowResult result =
      show_load_flow(topology, drawn, strict::number(request, "load-scale", 1));

  const auto v_min = result.v_min();
  const auto v_max = result.v_max();
  const Complex losses = result.losses() / 1000.0;
  const Complex source = result.S_source / 1000.0;
  std::string section = "<distribution>\n";
  append_line(section, "losses-P", fmt(losses.real()));
  append_line(section, "losses-Q", fmt(losses.imag()));
  append_line(section, "P-source", fmt(source.real()));
  append_line(section, "Q-source", fmt(source.imag()));
  append_line(section, "V-min", fmt(v_min.value));
  append_line(section, "V-min-bus", answer_format::esc(result.names->buses[v_min.bus]));
  append_line(section, "V-max", fmt(v_max.value));
  append_line(section, "V-max-bus", answer_format::esc(result.names->buses[v_max.bus]));
  append_line(section, "iterations", std::to_string(result.iterations));
  for (std::size_t k = 0; k < result.loading_pct.size(); ++k) {
    answer_format::append_named(section, "loading", result.names->branches[k],
                                fmt(result.loading_pct[k]));
  }
  return section += "</distribution>\n";
}
