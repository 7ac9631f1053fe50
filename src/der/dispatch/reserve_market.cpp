#include "der/dispatch/programme.h"

namespace der::dispatch {

using milp::Indices;

void add_reserve_market(Programme& m) {
  if (!(m.problem.reserve_price > 0)) return;
  std::vector<Indices> offers;
  const auto offer = [&](const std::string& name, const milp::Each& most) {
    return offers.emplace_back(m.block(name, {.ub = most}));
  };
  for (const Team& team : m.teams) {
    const Genset& genset = m.problem.gensets[team.members.front()];
    const Indices r = offer("rog_" + genset.name, team.size() * genset.p_rated);
    m.model.add({{r}, {team.u, -genset.p_rated}, {team.p}}, {.hi = 0.0});
  }
  for (const Storage& storage : m.problem.storages) {
    add_battery_reserve(m, storage, offer("rob_" + storage.name, storage.p_dis_max));
  }
  if (m.problem.demand.curtail_max_frac > 0) {
    const Indices curtail = m.block("curtail");
    Series most;
    for (const int column : curtail) most.push_back(m.model.ub[column]);
    m.model.add({{offer("rod", most)}, {curtail}}, {.hi = most});
  }
  for (const EVFleet& fleet : m.problem.ev_fleets) {
    if (fleet.mode == "uncontrolled") continue;
    // Charging can stop.
    const Indices r = offer("roe_" + fleet.name, fleet.n * fleet.p_kw);
    m.model.add({{r}, {m.block("evc_" + fleet.name), -1.0}}, {.hi = 0.0});
  }
  if (offers.empty()) return;
  const Indices sold =
      m.block("reserve_offer", {.cost = -m.problem.reserve_price * m.dt}, m.schedule.reserve_offer);
  std::vector<milp::Term> terms = {{sold}};
  for (const Indices& r : offers) terms.emplace_back(r, -1.0);
  m.model.add(terms, {.hi = 0.0});
}

}  // namespace der::dispatch
