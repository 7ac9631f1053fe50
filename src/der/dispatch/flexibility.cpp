#include <algorithm>

#include "der/dispatch/programme.h"

namespace der::dispatch {

// What is produced in any case may be left as far as it can't be sold.
void add_surplus(Programme& m) {
  const double most_sold = m.problem.grid ? m.problem.grid->p_export_max : 0;
  Series surplus;
  for (const double load : m.schedule.load) surplus.push_back(std::max(0.0, -load - most_sold));
  if (sum(surplus) == 0) return;
  const milp::Indices unused = m.block("unused", {.ub = surplus}, m.schedule.unused);
  m.balance.push_back({unused, -1});
}

void add_flexibility(Programme& m) {
  const Demand& demand = m.problem.demand;
  Schedule& s = m.schedule;
  const milp::Indices shed =
      m.block("shed", {.ub = m.flexible, .cost = demand.voll * m.dt}, s.shed);
  m.balance.push_back({shed, 1});
  std::vector<milp::Indices> not_served = {shed};
  if (demand.curtail_max_frac > 0) {
    const Series most = scaled(m.flexible, demand.curtail_max_frac);
    const milp::Indices curtail =
        m.block("curtail", {.ub = most, .cost = demand.curtail_cost * m.dt}, s.curtail);
    m.balance.push_back({curtail, 1});
    not_served.push_back(curtail);
  }
  if (demand.shift_max_frac > 0) {
    const Series most = scaled(m.flexible, demand.shift_max_frac);
    const milp::Indices down =
        m.block("shift_down", {.ub = most, .cost = demand.shift_cost * m.dt}, s.shift_down);
    const milp::Indices up = m.block("shift_up", {.ub = most}, s.shift_up);
    // All that moves away comes back within the horizon.
    std::vector<milp::Coefficient> row;
    for (int t = 0; t < m.T; ++t) {
      row.push_back({down[t], 1});
      row.push_back({up[t], -1});
    }
    m.totals.push_back(m.model.add_row(row, 0, 0));
    not_served.push_back(down);
    m.balance.push_back({down, 1});
    m.balance.push_back({up, -1});
  }
  // A load can't give way by more than itself.
  if (not_served.size() > 1) {
    m.model.add(std::vector<milp::Term>(not_served.begin(), not_served.end()), {.hi = m.flexible});
  }
}

}  // namespace der::dispatch
