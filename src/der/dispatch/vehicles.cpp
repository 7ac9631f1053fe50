#include <algorithm>

#include "der/dispatch/ev_charging.h"
#include "der/dispatch/programme.h"

namespace der::dispatch {

using milp::Indices;

void add_ev_fleets(Programme& m) {
  for (std::size_t k = 0; k < m.problem.ev_fleets.size(); ++k) {
    const EVFleet& fleet = m.problem.ev_fleets[k];
    if (fleet.mode == "uncontrolled") continue;  // part of the load
    const bool discharges = fleet.mode == "v2g";
    const std::vector<Window> windows = ev_windows(m.T, m.dt, fleet.arrival_h, fleet.departure_h);
    Series plugged(m.T);
    for (const Window& window : windows) {
      for (const int t : window) plugged[t] = fleet.n * fleet.p_kw;
    }
    auto& values = m.schedule.ev_fleets[k];
    const Indices evc = m.block("evc_" + fleet.name, {.ub = plugged}, values.evc);
    const Indices evd = m.block(
        "evd_" + fleet.name,
        {.ub = discharges ? plugged : Series(m.T), .cost = fleet.deg_cost * m.dt}, values.evd);
    // A charging point does one or the other.
    if (discharges) m.model.add({{evc}, {evd}}, {.hi = plugged});
    const double capacity = fleet.n * fleet.e_kwh;
    for (std::size_t day = 0; day < windows.size(); ++day) {
      const int steps = static_cast<int>(windows[day].size());
      const auto [e0, e1] = ev_targets(fleet, steps, m.dt);
      const Indices energy =
          m.model.var("eve_" + fleet.name + "_" + std::to_string(day), steps,
                      {.lb = capacity * std::min(fleet.soc_min, fleet.soc_arr), .ub = capacity});
      Indices charge, discharge;
      for (const int t : windows[day]) {
        charge.push_back(evc[t]);
        discharge.push_back(evd[t]);
      }
      add_energy_rows(m, {energy, charge, discharge, fleet.eta, fleet.eta, e0});
      m.model.add({{energy.back()}}, {.lo = e1});
      m.stays.push_back({energy, windows[day], e0, e1});
    }
    m.balance.push_back({evd, 1});
    m.balance.push_back({evc, -1});
  }
}

}  // namespace der::dispatch
