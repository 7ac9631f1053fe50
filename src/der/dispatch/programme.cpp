#include "der/dispatch/programme.h"

#include <algorithm>

#include "der/dispatch/ev_charging.h"

namespace der::dispatch {

using milp::Indices;

Programme::Programme(const DispatchProblem& the_problem)
    : problem(the_problem), T(static_cast<int>(problem.demand.load.size())), dt(problem.dt_h) {
  schedule.load = problem.demand.load;
  schedule.renewables.resize(problem.renewables.size());
  schedule.gensets.resize(problem.gensets.size());
  schedule.storages.resize(problem.storages.size());
  schedule.ev_fleets.resize(problem.ev_fleets.size());
  for (std::size_t k = 0; k < problem.ev_fleets.size(); ++k) {
    const EVFleet& fleet = problem.ev_fleets[k];
    if (fleet.mode != "uncontrolled") continue;
    schedule.ev_fleets[k] = {ev_uncontrolled(fleet, T, dt), Series(T)};
    for (int t = 0; t < T; ++t) schedule.load[t] += schedule.ev_fleets[k].evc[t];
  }
  for (const double power : schedule.load) flexible.push_back(std::max(power, 0.0));
}

Indices Programme::block(const std::string& name, const milp::Columns& columns) {
  return model.var(name, T, columns);
}

Indices Programme::block(const std::string& name, const milp::Columns& columns, Series& values) {
  return quantities.emplace_back(name, block(name, columns), &values).columns;
}

}  // namespace der::dispatch
