#include "der/opf/programme.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/error.h"
#include "der/opf/laterals.h"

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

// What a feeder can draw at any step, MW, with losses. Loads count with their magnitudes: one that
// feeds the network adds to what may flow.
double most_import(const OPFProblem& problem) {
  double highest = 0;
  for (const double factor : problem.load_profile) highest = std::max(highest, std::abs(factor));
  double kva = 0;
  for (const Load& load : problem.feeder.loads) {
    kva += 1.5 * std::abs(load.total()) * (load.follows_load_factor ? highest : 1);
  }
  for (const OPFRenewable& source : problem.renewables) kva += source.s_kva;
  for (const OPFGenset& set : problem.gensets) kva += set.p_rated;
  for (const OPFStorage& battery : problem.storages) kva += battery.p_max;
  return 1.1 * kva / 1000;
}

// A small feeder needs small units, since the solver's tolerance is the same for all.
double square_unit(const OPFProblem& problem, double kv) {
  return std::clamp(std::pow(most_import(problem), 2), 1e-6 * kv * kv, kv * kv);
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

void require_size(double columns, double most) {
  if (columns > most)
    throw value_error("opf : trop de valeurs à planifier : réduire le nombre de pas");
}

Programme::Programme(const OPFProblem& the_problem)
    : problem(the_problem),
      tree(problem.feeder),
      steps(steps_of(problem)),
      kv(source_kv(problem)),
      v_min(std::pow(problem.v_min * kv, 2)),
      v_max(std::pow(problem.v_max * kv, 2)),
      square(square_unit(problem, kv)) {
  const std::vector<Branch> all = branches_of(problem.feeder, tree);
  add_up_loads();
  find_laterals(all);
  add_network_columns();
  add_units();
  add_exchange();
  add_surpluses();
  add_line_limits();
}

Model Programme::model_at(const Voltages& v, const Laterals& flows) const {
  Model whole = model;
  add_balances(whole, v, flows);
  add_voltages(whole, v, flows);
  for (const SurplusColumns& surplus : surpluses) {
    whole.add_cost(surplus.unused, surplus_charge * steps.per_mw());
  }
  return whole;
}

std::vector<std::pair<int, const UnitColumns*>> Programme::supplies() const {
  std::vector<std::pair<int, const UnitColumns*>> supplies;
  const auto add = [&](const auto& units, const auto& columns) {
    for (std::size_t k = 0; k < units.size(); ++k) {
      supplies.emplace_back(bus_named(problem.feeder, units[k].bus), &columns[k]);
    }
  };
  add(problem.renewables, renewables);
  add(problem.gensets, gensets);
  add(problem.storages, storages);
  return supplies;
}

Series Programme::currents(const Series& v) const {
  Series currents;
  for (const double v2 : v) currents.push_back(square / v2);
  return currents;
}

void Programme::add_up_loads() {
  scaled_load.resize(tree.names.size());
  fixed_load.resize(tree.names.size());
  for (const Load& load : problem.feeder.loads) {
    const int bus = bus_named(problem.feeder, load.bus);
    (load.follows_load_factor ? scaled_load : fixed_load)[bus] += load.total() / 1000.0;
  }
}

// What the loads of a bus feed in, MW.
Series Programme::surplus(int bus) const {
  Series surplus;
  for (int step = 0; step < steps.count; ++step) {
    surplus.push_back(std::max(0.0, -load(bus, step).real()));
  }
  return surplus;
}

void Programme::find_laterals(const std::vector<Branch>& all) {
  std::vector<bool> is_steered(tree.names.size());  // or something behind it
  const auto mark = [&](const auto& units) {
    for (const auto& unit : units) is_steered[bus_named(problem.feeder, unit.bus)] = true;
  };
  mark(problem.renewables);
  mark(problem.gensets);
  mark(problem.storages);
  for (const int bus : tree.order) {
    if (sum(surplus(bus)) > 0) is_steered[bus] = true;
  }
  for (std::size_t k = all.size(); k-- > 0;) {
    const Branch& branch = all[k];
    if (problem.s_line_max.contains(branch.name)) is_steered[branch.j] = true;
    if (is_steered[branch.j]) is_steered[branch.i] = true;
  }
  for (const Branch& branch : all) {
    (is_steered[branch.j] ? branches : laterals).push_back(branch);
  }
}

void Programme::add_network_columns() {
  constexpr double most = 2e6;
  require_size((4.0 * static_cast<double>(branches.size()) + 1) * steps.count, most);
  const milp::Columns any{.lb = -INF};
  P = add_block(model, "P", branches.size(), steps.count, any);
  Q = add_block(model, "Q", branches.size(), steps.count, any);
  L = add_block(model, "l", branches.size(), steps.count, {});
  std::vector<Indices> v = add_block(model, "v", branches.size() + 1, steps.count, {});
  V.resize(tree.names.size());
  V[tree.order.front()] = std::move(v.back());
  for (std::size_t k = 0; k < branches.size(); ++k) V[branches[k].j] = std::move(v[k]);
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
  const bool sells = problem.p_export_max > 0;
  const bool has_one_price = sells && buying == scaled(selling, -1);
  import = model.var("import", n, {.lb = has_one_price ? -most : 0, .cost = buying});
  exported = model.var("export", n, {.ub = has_one_price ? 0 : most, .cost = selling});
  q_source = model.var("q_source", n, {.lb = -INF});
  if (sells && !has_one_price) {
    dir = model.var("dir", n, {.binary = true});
    model.add({{import}, {dir, -most_import(problem)}}, {.hi = 0.0});
    model.add({{exported}, {dir, most}}, {.hi = most});
  }
}

// What generators drawn as loads feed in is left where nobody takes it.
void Programme::add_surpluses() {
  for (const int bus : tree.order) {
    const Series most = surplus(bus);
    if (sum(most) == 0) continue;
    const std::string name = "unused_" + tree.names[bus];
    surpluses.push_back({bus, model.var(name, steps.count, {.ub = most})});
  }
  if (surpluses.empty()) return;
  surplus_charge = std::max(problem.loss_penalty, 1 - std::ranges::min(problem.price_import));
}

// What flows to each bus, less what is lost on the way, and what its units supply leave it through
// its branches, laterals and loads.
void Programme::add_balances(Model& whole, const Voltages& v, const Laterals& flows) const {
  std::vector<std::vector<Term>> p(tree.names.size());
  std::vector<std::vector<Term>> q(tree.names.size());
  const int source = tree.order.front();
  p[source] = {{import}, {exported, -1.0}};
  q[source] = {{q_source}};
  for (std::size_t k = 0; k < branches.size(); ++k) {
    const auto& [i, j, r, x, name] = branches[k];
    const Series current = currents(v[i]);
    p[j].insert(p[j].end(), {{P[k]}, {L[k], scaled(current, -r)}});
    q[j].insert(q[j].end(), {{Q[k]}, {L[k], scaled(current, -x)}});
    p[i].emplace_back(P[k], -1.0);
    q[i].emplace_back(Q[k], -1.0);
  }
  for (const auto& [bus, unit] : supplies()) {
    p[bus].emplace_back(unit->p);
    if (!unit->q.empty()) q[bus].emplace_back(unit->q);
  }
  for (const auto& [bus, unused] : surpluses) p[bus].emplace_back(unused, -1.0);
  for (const int bus : tree.order) {
    if (V[bus].empty()) continue;
    Series p_drawn, q_drawn;
    for (const Complex drawn : flows.drawn(bus)) {
      p_drawn.push_back(drawn.real());
      q_drawn.push_back(drawn.imag());
    }
    whole.add(p[bus], Bounds::equal(p_drawn));
    whole.add(q[bus], Bounds::equal(q_drawn));
  }
}

void Programme::add_voltages(Model& whole, const Voltages& v, const Laterals& flows) const {
  for (std::size_t k = 0; k < branches.size(); ++k) {
    const auto& [i, j, r, x, name] = branches[k];
    whole.add({{V[j]},
               {V[i], -1.0},
               {P[k], 2 * r},
               {Q[k], 2 * x},
               {L[k], scaled(currents(v[i]), -(r * r + x * x))}},
              Bounds::equal(0.0));
  }
  for (const int bus : tree.order) {
    for (std::size_t step = 0; step < V[bus].size(); ++step) {
      whole.lb[V[bus][step]] = flows.lowest(bus)[step];
      whole.ub[V[bus][step]] = flows.highest(bus)[step];
    }
  }
  whole.add({{V[tree.order.front()]}}, Bounds::equal(std::pow(problem.v_source * kv, 2)));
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
