#include "der/opf/programme.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/error.h"

namespace der::opf {
namespace {

using milp::Bounds;
using milp::Model;
using milp::Term;

Steps steps_of(const OPFProblem& problem) {
  if (problem.load_profile.empty()) throw value_error("load_profile vide");
  if (!(problem.dt_h > 0)) throw value_error("dt_h doit être positif");
  return {static_cast<int>(problem.load_profile.size()), problem.dt_h};
}

double source_kv(const OPFProblem& problem) {
  const double kv = problem.feeder.buses.at(problem.feeder.source).kv_ll;
  if (kv > 0) return kv;
  throw value_error("noeud " + problem.feeder.source + " : kv doit être positif");
}

int bus_named(const Feeder& feeder, const std::string& name) {
  if (const auto place = feeder.buses.place(name)) return static_cast<int>(*place);
  throw key_error(name);
}

// One list of columns for each branch or bus.
std::vector<Indices> add_block(Model& model, const char* name, std::size_t lists, int steps,
                               const milp::Columns& columns) {
  const Indices all = model.var(name, static_cast<int>(lists) * steps, columns);
  std::vector<Indices> block;
  for (std::size_t k = 0; k < lists; ++k) {
    block.emplace_back(all.begin() + k * steps, all.begin() + (k + 1) * steps);
  }
  return block;
}

}  // namespace

Programme::Programme(const OPFProblem& the_problem)
    : problem(the_problem),
      tree(problem.feeder),
      branches(branches_of(problem.feeder, tree)),
      steps(steps_of(problem)),
      kv(source_kv(problem)) {
  add_up_loads();
  add_network_columns();
  add_units();
  add_exchange();
  add_surpluses();
  add_balances();
  add_voltages();
  add_line_limits();
}

void Programme::add_up_loads() {
  scaled_load.resize(tree.names.size());
  fixed_load.resize(tree.names.size());
  s_max.resize(tree.names.size());
  double highest = 0;
  for (const double factor : problem.load_profile) highest = std::max(highest, std::abs(factor));
  // Loads count with their magnitudes: one that feeds the network adds to what may flow.
  for (const Load& load : problem.feeder.loads) {
    const Complex mva = load.total() / 1000.0;
    const int bus = bus_named(problem.feeder, load.bus);
    (load.follows_load_factor ? scaled_load : fixed_load)[bus] += mva;
    s_max[bus] += 1.5 * std::abs(mva) * (load.follows_load_factor ? highest : 1);
  }
  const auto add = [&](const std::string& bus, double kva) {
    s_max[bus_named(problem.feeder, bus)] += kva / 1000;
  };
  for (const OPFRenewable& source : problem.renewables) add(source.bus, source.s_kva);
  for (const OPFGenset& set : problem.gensets) add(set.bus, set.p_rated);
  for (const OPFStorage& battery : problem.storages) add(battery.bus, battery.p_max);
  for (std::size_t k = branches.size(); k-- > 0;) s_max[branches[k].i] += s_max[branches[k].j];
}

void Programme::add_network_columns() {
  const milp::Columns any{.lb = -INF};
  P = add_block(model, "P", branches.size(), steps.count, any);
  Q = add_block(model, "Q", branches.size(), steps.count, any);
  L = add_block(model, "l", branches.size(), steps.count, {});
  V = add_block(model, "v", tree.names.size(), steps.count,
                {.lb = std::pow(problem.v_min * kv, 2), .ub = std::pow(problem.v_max * kv, 2)});
}

void Programme::add_units() {
  const auto add = [&](const auto& units, const char* kind, auto& columns) {
    for (const auto& unit : units) {
      const std::string name = kind + std::to_string(columns.size() + 1);
      columns.push_back(add_unit(model, steps, unit, name));
    }
  };
  add(problem.renewables, "REN", renewables);
  add(problem.gensets, "DG", gensets);
  add(problem.storages, "BESS", storages);
}

void Programme::add_exchange() {
  const int n = steps.count;
  Series buying = steps.values(problem.price_import, "price_import");
  Series selling = steps.values(problem.price_export, "price_export");
  for (double& price : buying) price *= steps.per_mw();
  for (double& price : selling) price *= -steps.per_mw();
  const double most = problem.p_export_max / 1000;
  import = model.var("import", n, {.cost = buying});
  exported = model.var("export", n, {.ub = most, .cost = selling});
  q_source = model.var("q_source", n, {.lb = -INF});
  if (problem.p_export_max > 0) {
    dir = model.var("dir", n, {.binary = true});
    const double with_losses = 1.1 * s_max[tree.order.front()];
    model.add({{import}, {dir, -with_losses}}, {.hi = 0.0});
    model.add({{exported}, {dir, most}}, {.hi = most});
  }
}

// What generators drawn as loads feed in is left where nobody takes it.
void Programme::add_surpluses() {
  for (const int bus : tree.order) {
    Series most;
    for (int step = 0; step < steps.count; ++step) {
      most.push_back(std::max(0.0, -load(bus, step).real()));
    }
    if (sum(most) == 0) continue;
    const std::string name = "unused_" + tree.names[bus];
    surpluses.push_back({bus, model.var(name, steps.count, {.ub = most})});
  }
  if (surpluses.empty()) return;
  surplus_charge = std::max(problem.loss_penalty, 1 - std::ranges::min(problem.price_import));
  for (const SurplusColumns& surplus : surpluses) {
    model.add_cost(surplus.unused, surplus_charge * steps.per_mw());
  }
}

// What flows to each bus, less what is lost on the way, and what its units supply leave it through
// its branches and loads.
void Programme::add_balances() {
  std::vector<std::vector<Term>> p(tree.names.size());
  std::vector<std::vector<Term>> q(tree.names.size());
  const int source = tree.order.front();
  p[source] = {{import}, {exported, -1.0}};
  q[source] = {{q_source}};
  for (std::size_t k = 0; k < branches.size(); ++k) {
    const auto& [i, j, r, x, name] = branches[k];
    p[j].insert(p[j].end(), {{P[k]}, {L[k], -r}});
    q[j].insert(q[j].end(), {{Q[k]}, {L[k], -x}});
    p[i].emplace_back(P[k], -1.0);
    q[i].emplace_back(Q[k], -1.0);
  }
  const auto supply = [&](const auto& units, const auto& columns) {
    for (std::size_t k = 0; k < units.size(); ++k) {
      const int bus = bus_named(problem.feeder, units[k].bus);
      p[bus].emplace_back(columns[k].p);
      if (!columns[k].q.empty()) q[bus].emplace_back(columns[k].q);
    }
  };
  supply(problem.renewables, renewables);
  supply(problem.gensets, gensets);
  supply(problem.storages, storages);
  for (const auto& [bus, unused] : surpluses) p[bus].emplace_back(unused, -1.0);
  for (const int bus : tree.order) {
    Series p_load, q_load;
    for (int step = 0; step < steps.count; ++step) {
      p_load.push_back(load(bus, step).real());
      q_load.push_back(load(bus, step).imag());
    }
    model.add(p[bus], Bounds::equal(p_load));
    model.add(q[bus], Bounds::equal(q_load));
  }
}

void Programme::add_voltages() {
  for (std::size_t k = 0; k < branches.size(); ++k) {
    const auto& [i, j, r, x, name] = branches[k];
    model.add({{V[j]}, {V[i], -1.0}, {P[k], 2 * r}, {Q[k], 2 * x}, {L[k], -(r * r + x * x)}},
              Bounds::equal(0.0));
  }
  model.add({{V[tree.order.front()]}}, Bounds::equal(std::pow(problem.v_source * kv, 2)));
}

// An octagon around the circle P² + Q² = s².
void Programme::add_line_limits() {
  for (std::size_t k = 0; k < branches.size(); ++k) {
    const double* kva = problem.s_line_max.find(branches[k].name);
    if (!kva) continue;
    const double s = *kva / 1000;
    const double corner = std::numbers::sqrt2 * s;
    model.add({{P[k]}}, {.lo = -s, .hi = s});
    model.add({{Q[k]}}, {.lo = -s, .hi = s});
    model.add({{P[k]}, {Q[k]}}, {.lo = -corner, .hi = corner});
    model.add({{P[k]}, {Q[k], -1.0}}, {.lo = -corner, .hi = corner});
  }
}

}  // namespace der::opf
