#include <algorithm>
#include <cmath>
#include <deque>

#include "der/dispatch/programme.h"

namespace der::dispatch {
namespace {

using milp::Bounds;
using milp::Indices;

bool has_ramp(const Genset& genset) { return genset.ramp_kw_per_h.value_or(0) != 0; }

/// How many sets of a team started in the last `steps` steps.
Indices add_recent_starts(Programme& m, const std::string& name, const Indices& s, int steps) {
  const Indices recent = m.block(name, {});
  m.model.add({{recent[0]}, {s[0], -1.0}}, Bounds::equal(0.0));
  for (int t = 1; t < m.T; ++t) {
    const milp::Coefficient row[] = {
        {recent[t], 1}, {recent[t - 1], -1}, {s[t], -1}, {s[std::max(0, t - steps)], 1}};
    m.model.add_row(std::span(row).first(t < steps ? 3 : 4), 0, 0);
  }
  return recent;
}

/// Sets that started in the last `min_up` steps run, and those that ran `min_down` steps ago have
/// not started since.
void add_minimum_times(Programme& m, const Genset& genset, const Team& team) {
  if (genset.min_up > 1) {
    const Indices young = add_recent_starts(m, "young_" + genset.name, team.s, genset.min_up);
    m.model.add({{young}, {team.u, -1.0}}, {.hi = 0.0});
  }
  if (const int steps = std::min(genset.min_down, m.T - 1); steps > 1) {
    const Indices started = add_recent_starts(m, "started_" + genset.name, team.s, steps);
    m.model.add({{later(started, steps)}, {earlier(team.u, steps)}}, {.hi = team.size()});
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

/// Equal sets count together, but for those whose ramps tie each to its own output.
std::vector<Team> teams_of(const std::vector<Genset>& gensets) {
  std::vector<Team> teams;
  for (std::size_t k = 0; k < gensets.size(); ++k) {
    const Genset* twin = has_ramp(gensets[k]) ? nullptr : twin_before(gensets, k);
    const auto team = std::find_if(teams.begin(), teams.end(), [&](const Team& other) {
      return twin == &gensets[other.members.back()];
    });
    if (team == teams.end()) {
      teams.push_back({.members = {k}});
    } else {
      team->members.push_back(k);
    }
  }
  return teams;
}

void add_count(Programme& m, const std::string& name, Team& team) {
  team.u = m.block(name, {.ub = team.size(), .integer = true});
  std::vector<milp::Term> count = {{team.u, -1.0}};
  for (const Indices& more : team.runs) count.emplace_back(more);
  m.model.add(count, Bounds::equal(0.0));
  for (std::size_t k = 1; k < team.runs.size(); ++k) {
    m.model.add({{team.runs[k - 1]}, {team.runs[k], -1.0}}, {.lo = 0.0});
  }
}

void add_team(Programme& m, Team& team) {
  const Genset& genset = m.problem.gensets[team.members.front()];
  const double p_rated = genset.p_rated;
  const double n = team.size();
  const double fuel_price = genset.fuel_price + m.problem.carbon_price * genset.co2_kg_per_l;
  const double running_hour = fuel_price * genset.f0 * p_rated + genset.om_per_hour;
  team.p = m.block("p_" + genset.name, {.ub = n * p_rated, .cost = fuel_price * genset.f1 * m.dt});
  for (const std::size_t k : team.members) {
    team.runs.push_back(
        m.block("u_" + m.problem.gensets[k].name, {.binary = true, .cost = running_hour * m.dt}));
  }
  team.u = team.runs.front();
  if (n > 1) add_count(m, "running_" + genset.name, team);
  team.s = m.block("s_" + genset.name, {.ub = n, .cost = genset.start_cost});
  const auto& [members, p, u, s, runs] = team;
  m.model.add({{p}, {u, -p_rated}}, {.hi = 0.0});
  m.model.add({{p}, {u, -genset.p_min_pu * p_rated}}, {.lo = 0.0});
  m.model.add({{s[0]}, {u[0], -1.0}}, {.lo = genset.initial_on ? -n : 0.0});
  m.model.add({{later(s)}, {later(u), -1.0}, {earlier(u)}}, {.lo = 0.0});
  add_minimum_times(m, genset, team);
  if (has_ramp(genset)) {
    const double ramp = *genset.ramp_kw_per_h * m.dt;
    m.model.add({{later(p)}, {earlier(p), -1.0}}, {.lo = -ramp, .hi = ramp});
  }
  m.balance.push_back({p, 1});
  m.reserve.push_back({u, p_rated});
  m.reserve.push_back({p, -1});
}

/// Of two equal sets the first runs whenever the second does, and gives at least as much.
void add_order(Programme& m, const Genset& first, const Genset& second) {
  if (first.min_up > 1 || first.min_down > 1) return;
  for (const char* block : {"u_", "p_"}) {
    m.model.add({{m.block(block + first.name)}, {m.block(block + second.name), -1.0}}, {.lo = 0.0});
  }
}

}  // namespace

void add_gensets(Programme& m) {
  const std::vector<Genset>& gensets = m.problem.gensets;
  m.teams = teams_of(gensets);
  for (Team& team : m.teams) {
    add_team(m, team);
    const std::size_t k = team.members.front();
    if (const Genset* twin = twin_before(gensets, k)) add_order(m, *twin, gensets[k]);
  }
  for (std::size_t k = 0; k < gensets.size(); ++k) {
    const auto team = std::find_if(m.teams.begin(), m.teams.end(), [&](const Team& candidate) {
      return std::count(candidate.members.begin(), candidate.members.end(), k) > 0;
    });
    auto& values = m.schedule.gensets[k];
    m.quantities.push_back({"p_" + gensets[k].name, team->p, &values.p});
    m.quantities.push_back({"u_" + gensets[k].name, team->u, &values.u});
    m.quantities.push_back({"s_" + gensets[k].name, team->s, &values.s});
  }
}

void settle_gensets(const Programme& m, Series& x) {
  constexpr double rounding = 1e-5;
  Series settled = x;
  Series taken(m.T);  // by loads, batteries, vehicles and the grid
  for (const Share& share : m.balance) {
    for (int t = 0; share.coefficient > 0 && t < m.T; ++t) taken[t] += x[share.columns[t]];
  }
  for (const Team& team : m.teams) {
    const Genset& genset = m.problem.gensets[team.members.front()];
    const double least = genset.p_min_pu * genset.p_rated;
    Series before(m.T);  // sets of the team that run already
    for (const Indices& column : team.runs) {
      std::vector<char> runs(m.T);
      for (int t = 0; t < m.T; ++t) {
        runs[t] =
            x[team.u[t]] > before[t] + rounding && least * (1 - rounding) <= taken[t] + rounding;
      }
      keep_minimum_times(genset, runs);
      for (int t = 0; t < m.T; ++t) {
        if (runs[t]) taken[t] -= least;
        before[t] += runs[t];
        settled[column[t]] = runs[t];
      }
    }
    for (int t = 0; t < m.T; ++t) settled[team.u[t]] = before[t];
  }
  x = std::move(settled);
}

void share_out_runs(Programme& m) {
  for (const Team& team : m.teams) {
    if (team.members.size() == 1) continue;
    const Genset& genset = m.problem.gensets[team.members.front()];
    const bool in_turn = genset.min_up > 1 || genset.min_down > 1;
    const Schedule::GensetSteps together = m.schedule.gensets[team.members.front()];
    for (const std::size_t k : team.members) {
      m.schedule.gensets[k] = {Series(m.T), Series(m.T), Series(m.T)};
    }
    // Both begin with the set that has run or rested longest.
    std::deque<std::size_t> running, resting;
    (genset.initial_on ? running : resting).assign(team.members.begin(), team.members.end());
    for (int t = 0; t < m.T; ++t) {
      const auto count = static_cast<std::size_t>(std::lround(together.u[t]));
      while (running.size() > count) {
        if (in_turn) {
          resting.push_back(running.front());
          running.pop_front();
        } else {
          resting.push_front(running.back());
          running.pop_back();
        }
      }
      while (running.size() < count) {
        m.schedule.gensets[resting.front()].s[t] = 1;
        running.push_back(resting.front());
        resting.pop_front();
      }
      for (const std::size_t k : running) {
        m.schedule.gensets[k].u[t] = 1;
        m.schedule.gensets[k].p[t] = together.p[t] / static_cast<double>(count);
      }
    }
  }
}

}  // namespace der::dispatch
