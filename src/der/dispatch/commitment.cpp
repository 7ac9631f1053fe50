#include <algorithm>

#include "der/dispatch/programme.h"

namespace der::dispatch {
namespace {

using milp::Indices;

bool has_minimum_times(const Genset& genset) { return genset.min_up > 1 || genset.min_down > 1; }

/// A set that started in the last `min_up` steps runs, and one that ran `min_down` steps ago has
/// not started since. Starts are counted from the first step on, so that a row needs no more
/// entries for a longer time.
void add_minimum_times(Programme& m, const Genset& genset, const Indices& u, const Indices& s) {
  if (!has_minimum_times(genset)) return;
  const Indices count = m.model.var("starts_" + genset.name, m.T + 1);  // before each step
  m.model.ub[count[0]] = 0;
  m.model.add({{later(count)}, {earlier(count), -1.0}, {s, -1.0}}, milp::Bounds::equal(0.0));
  if (genset.min_up > 1) {
    Indices before;
    for (int t = 0; t < m.T; ++t) before.push_back(count[std::max(0, t + 1 - genset.min_up)]);
    m.model.add({{later(count)}, {before, -1.0}, {u, -1.0}}, {.hi = 0.0});
  }
  if (genset.min_down > 1 && m.T > 1) {
    const int steps = std::min(genset.min_down, m.T - 1);
    m.model.add(
        {{later(count, steps + 1)}, {earlier(later(count), steps), -1.0}, {earlier(u, steps)}},
        {.hi = 1.0});
  }
}

/// Lets a set run on where it would start or stop too soon.
void keep_minimum_times(const Genset& genset, std::vector<char>& runs) {
  const int T = static_cast<int>(runs.size());
  const int min_up = std::min(genset.min_up, T);
  const int min_down = std::min(genset.min_down, T);
  std::vector<int> next(T + 1, 2 * T);  // step from which on it is wanted again
  for (int t = T - 1; t >= 0; --t) next[t] = runs[t] ? t : next[t + 1];
  int end = 0;  // of the time that it runs at least
  for (int t = 0; t < T; ++t) {
    const bool ran = t > 0 ? runs[t - 1] : genset.initial_on;
    if (runs[t] && !ran) end = t + min_up;
    if (!runs[t] && ran) runs[t] = t < end || (t > 0 && next[t] < t + min_down);
  }
}

/// Of two equal sets the first runs whenever the second does, and gives at least as much. With
/// minimum times they take turns: the one that has rested longer starts, and the one that has run
/// longer stops.
void add_order(Programme& m, const Genset& first, const Genset& second) {
  const auto add = [&](const char* block, double most) {
    m.model.add({{m.block(block + first.name)}, {m.block(block + second.name), -1.0}},
                {.lo = 0.0, .hi = most});
  };
  if (!has_minimum_times(first)) {
    add("u_", INF);
    add("p_", INF);
  } else if (first.ramp_kw_per_h.value_or(0) == 0) {
    add("starts_", 1);
  }
}

}  // namespace

void add_gensets(Programme& m) {
  for (std::size_t k = 0; k < m.problem.gensets.size(); ++k) {
    const Genset& genset = m.problem.gensets[k];
    const double p_rated = genset.p_rated;
    const double fuel_price = genset.fuel_price + m.problem.carbon_price * genset.co2_kg_per_l;
    const double running_hour = fuel_price * genset.f0 * p_rated + genset.om_per_hour;
    auto& values = m.schedule.gensets[k];
    const Indices p = m.block("p_" + genset.name,
                              {.ub = p_rated, .cost = fuel_price * genset.f1 * m.dt}, values.p);
    const Indices u =
        m.block("u_" + genset.name, {.binary = true, .cost = running_hour * m.dt}, values.u);
    const Indices s = m.block("s_" + genset.name, {.ub = 1.0, .cost = genset.start_cost}, values.s);
    m.model.add({{p}, {u, -p_rated}}, {.hi = 0.0});
    m.model.add({{p}, {u, -genset.p_min_pu * p_rated}}, {.lo = 0.0});
    m.model.add({{s[0]}, {u[0], -1.0}}, {.lo = genset.initial_on ? -1.0 : 0.0});
    m.model.add({{later(s)}, {later(u), -1.0}, {earlier(u)}}, {.lo = 0.0});
    add_minimum_times(m, genset, u, s);
    if (const double ramp = genset.ramp_kw_per_h.value_or(0) * m.dt; ramp != 0) {
      m.model.add({{later(p)}, {earlier(p), -1.0}}, {.lo = -ramp, .hi = ramp});
    }
    if (const Genset* twin = twin_before(m.problem.gensets, k)) add_order(m, *twin, genset);
    m.balance.push_back({p, 1});
    m.reserve.push_back({u, p_rated});
    m.reserve.push_back({p, -1});
  }
}

void settle_gensets(const Programme& m, Series& x) {
  constexpr double rounding = 1e-5;
  Series taken(m.T);  // by loads, batteries, vehicles and the grid
  for (const Share& share : m.balance) {
    for (int t = 0; share.coefficient > 0 && t < m.T; ++t) taken[t] += x[share.columns[t]];
  }
  for (const Genset& genset : m.problem.gensets) {
    const Indices u = m.block("u_" + genset.name);
    const double least = genset.p_min_pu * genset.p_rated;
    std::vector<char> runs(m.T);
    for (int t = 0; t < m.T; ++t) {
      runs[t] = x[u[t]] > rounding && least * (1 - rounding) <= taken[t] + rounding;
    }
    keep_minimum_times(genset, runs);
    for (int t = 0; t < m.T; ++t) {
      x[u[t]] = runs[t];
      if (runs[t]) taken[t] -= least;
    }
  }
}

}  // namespace der::dispatch
