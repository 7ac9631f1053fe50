#include "der/feeder/hosting_capacity.h"

#include <algorithm>

#include "base/error.h"
#include "base/texts.h"
#include "bridge/drawing/results.h"
#include "bridge/drawing/strict.h"
#include "bridge/studies/feeder_studies.h"
#include "request/answer_format.h"

using answer_format::append_line;
using answer_format::fmt;

namespace {

int chosen_node(const Topology& topology, const Request& request) {
  const std::string bus = strict::text(request, "hc-bus");
  if (!bus.empty()) return topology.find_node(bus);
  return topology.find_node(strict::text(request, "hc-port-Id"), true);
}

}  // namespace

std::string solve_hosting_capacity(Network& network, const Request& request) {
  const Topology topology(network);
  const DrawnFeeder drawn = to_feeder(topology);
  const int node = chosen_node(topology, request);
  if (!drawn.buses[node]) {
    throw refusal(texts::format("noeuds non alimentés : ['%s']", {topology.names[node]}));
  }
  const std::string mode = strict::text(request, "hc-control", "pf");
  const der::loadflow3ph::HostingOptions options = {
      .v_max = strict::number(request, "hc-vmax", 1.05),
      .loading_max = strict::number(request, "hc-loading-max", 100),
      .load_scale = strict::number(request, "hc-load-scale", 0.3),
      .control = {.mode = mode, .pf = strict::number(request, "hc-pf", 1)},
      .tol_kw = std::max(0.1, topology.kv[node])};
  const double p_kw =
      der::loadflow3ph::hosting_capacity(drawn.feeder, topology.names[node], options);
  show_load_flow(topology, drawn);

  std::string section = "<hostingCapacity>\n";
  append_line(section, "hc-bus", answer_format::esc(topology.names[node]));
  append_line(section, "hc-P", fmt(p_kw / 1000));
  append_line(section, "hc-vmax", fmt(options.v_max));
  append_line(section, "hc-load-scale", fmt(options.load_scale));
  return section += "</hostingCapacity>\n";
}
