#include "der/feeder/loadflow3ph.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

#include "base/error.h"

namespace der::loadflow3ph {
namespace {

int bus_named(BusFinder& buses, const std::string& name) {
  if (const auto bus = buses.find(name)) return *bus;
  throw key_error(name);
}

void require_ratings(const Transformer& transformer) {
  if (transformer.kv1 != 0 && transformer.kv2 != 0 && transformer.s_kva != 0) return;
  throw division_error("transformateur " + transformer.frm + "-" + transformer.to +
                       " : tension ou puissance assignée nulle");
}

// A unit cannot deliver through a conductor that is not there.
void require_phases(const DER& unit, const PhaseMask& mask, const PhaseMask& of_bus) {
  for (int phase = 0; phase < 3; ++phase) {
    if (!mask[phase] || of_bus[phase]) continue;
    throw LoadFlowError("unité " + unit.name + " : phase " + PHASES[phase] + " absente du noeud " +
                        unit.bus);
  }
}

std::shared_ptr<const FeederNames> names_of(const Feeder& feeder, const FeederTree& tree) {
  auto names = std::make_shared<FeederNames>();
  names->buses = tree.names;
  for (const FeederTree::Branch& branch : tree.branches) {
    names->branches.push_back(name_of(branch));
  }
  for (const DER& unit : feeder.ders) names->units.push_back(unit.name);
  return names;
}

bool has_capacitance(const Line& line) { return line.y && *line.y != PhaseMatrix(); }

bool all_finite(const PhaseVector& v) {
  return is_finite(v[0]) && is_finite(v[1]) && is_finite(v[2]);
}

}  // namespace

bool slow_down(Options& options) {
  if (options.relax <= 0.02) return false;
  options.relax /= 3;
  // An inverter that goes this share of its way at a time has 1e-7 of it left after so many steps.
  options.max_iter = std::max(options.max_iter, static_cast<int>(16 / options.relax));
  return true;
}

Sweep::Sweep(const Feeder& feeder)
    : feeder_(feeder), tree_(feeder), names_(names_of(feeder, tree_)) {
  place_buses();
  place_shunts();
  place_loads();
  place_units();
}

void Sweep::place_buses() {
  const std::size_t n = tree_.names.size();
  place_.resize(n);
  upstream_.resize(n);
  step_down_.assign(n, 1.0);
  reach_.resize(n);
  z_.resize(n);
  v_nom_.resize(n);
  for (std::size_t k = 0; k < n; ++k) {
    const int bus = tree_.order[k];
    place_[bus] = static_cast<int>(k);
    v_nom_[k] = feeder_.buses.begin()[bus].second.v_nom();
    if (!(v_nom_[k] > 0)) {
      throw value_error("noeud " + tree_.names[bus] + " : kv doit être positif");
    }
    if (k > 0) place_feeding_branch(k);
  }
  z_[0] = feeder_.z_source.value_or(PhaseMatrix());
  keep_phases(z_[0], tree_.phases[tree_.order[0]]);
  set_source(feeder_.v_source_pu);
}

void Sweep::set_source(double v_pu) {
  const double angle = feeder_.angle_source_deg * std::numbers::pi / 180;
  const Complex phase_a = v_pu * v_nom_.front() * std::polar(1.0, angle);
  v_source_ = {phase_a, phase_a * A2, phase_a * A};
  for (int phase = 0; phase < 3; ++phase) {
    if (!tree_.phases[tree_.order[0]][phase]) v_source_[phase] = 0;
  }
}

void Sweep::place_feeding_branch(std::size_t k) {
  const int bus = tree_.order[k];
  upstream_[k] = place_[*tree_.parent[bus]];
  const FeederTree::Branch& branch = tree_.branches[*tree_.parent_branch[bus]];
  if (const auto* line = std::get_if<const Line*>(&branch)) {
    set_branch(k, (*line)->z, 1);
  } else {
    set_transformer(k, *std::get<const Transformer*>(branch));
  }
}

void Sweep::set_transformer(std::size_t k, const Transformer& data) {
  require_ratings(data);
  set_branch(k, PhaseMatrix::diagonal(data.zt()), 1 / data.ratio());
}

void Sweep::set_branch(std::size_t k, const PhaseMatrix& z, double step_down) {
  const PhaseMask& phases = tree_.phases[tree_.order[k]];
  z_[k] = z;
  keep_phases(z_[k], phases);
  step_down_[k] = step_down;
  for (int phase = 0; phase < 3; ++phase) reach_[k][phase] = phases[phase] ? step_down : 0;
}

void Sweep::replace_transformer(const Transformer& data) {
  if (!(data.kv1 > 0)) {
    throw value_error("transformateur " + data.frm + "-" + data.to + " : kv1 doit être positif");
  }
  // The tree has found that a transformer feeds the bus at its secondary.
  set_transformer(place_[*feeder_.buses.place(data.to)], data);
}

// Half of each line's admittance stands at each of its ends.
void Sweep::place_shunts() {
  if (std::none_of(feeder_.lines.begin(), feeder_.lines.end(), has_capacitance)) return;
  shunt_.resize(place_.size());
  for (std::size_t k = 1; k < shunt_.size(); ++k) {
    const PhaseMatrix half = half_shunt(k);
    shunt_[k] += half;
    shunt_[upstream_[k]] += half;
  }
}

// Of the line that feeds the bus, which has no conductor for a phase that one of its ends lacks.
PhaseMatrix Sweep::half_shunt(std::size_t k) const {
  const int bus = tree_.order[k];
  const auto* line = std::get_if<const Line*>(&tree_.branches[*tree_.parent_branch[bus]]);
  if (!line || !(*line)->y) return {};
  PhaseMatrix half = *(*line)->y * 0.5;
  keep_phases(half, tree_.phases[bus]);
  return half;
}

void Sweep::place_units() {
  BusFinder buses(feeder_);
  for (const DER& unit : feeder_.ders) {
    const int bus = bus_named(buses, unit.bus);
    const PhaseMask mask = mask_of(unit.phases);
    const auto phases = std::count(mask.begin(), mask.end(), true);
    if (phases == 0) throw value_error("unité " + unit.name + " sans phase");
    if (!(unit.s_kva > 0)) throw value_error("unité " + unit.name + " : s_kva doit être positif");
    require_phases(unit, mask, tree_.phases[bus]);
    units_.push_back({place_[bus], mask, static_cast<int>(phases)});
    inverters.emplace_back(unit);
  }
}

void Sweep::place_loads() {
  const std::size_t n = feeder_.loads.size();
  std::vector<int> at;  // the place of each load's bus
  at.reserve(n);
  BusFinder buses(feeder_);
  for (const Load& load : feeder_.loads) at.push_back(place_[bus_named(buses, load.bus)]);
  std::vector<std::size_t> order(n);
  std::iota(order.begin(), order.end(), 0);
  const auto nearer = [&](std::size_t a, std::size_t b) { return at[a] < at[b]; };
  if (!std::is_sorted(order.begin(), order.end(), nearer)) {
    std::stable_sort(order.begin(), order.end(), nearer);
  }
  loads_.reserve(n);
  load_places_.resize(n);
  for (const std::size_t k : order) {
    const Load& load = feeder_.loads[k];
    load_places_[k] = loads_.size();
    loads_.push_back({at[k], LoadModel(load, v_nom_[at[k]]), load.follows_load_factor});
  }
}

void Sweep::set_load(std::size_t load, Complex kva) {
  loads_[load_places_[load]].model.set_power(kva);
}

LoadFlowResult Sweep::solve(const Options& options) {
  if (options.max_iter < 1) throw value_error("max_iter doit être au moins 1");
  const bool may_swing = std::any_of(inverters.begin(), inverters.end(),
                                     [](const Inverter& i) { return i.follows_voltage(); });
  if (!has_converged_) start();
  Outcome outcome = iterate(options);
  for (Options slower = options; outcome != Outcome::converged && may_swing && slow_down(slower);) {
    start();
    outcome = iterate(slower);
  }
  has_converged_ = outcome == Outcome::converged;
  if (outcome == Outcome::diverged) {
    throw LoadFlowError("divergence du balayage (tensions non finies) : réseau trop chargé ?");
  }
  LoadFlowResult solved = result(options);
  solved.converged = has_converged_;
  return solved;
}

// The voltages without load.
void Sweep::start() {
  V_.resize(place_.size());
  I_.resize(place_.size());
  V_[0] = v_source_;
  for (std::size_t k = 1; k < V_.size(); ++k) V_[k] = through_branch(k);
}

// The voltage of the upstream bus on the phases of this one, through the ratio of a transformer.
PhaseVector Sweep::through_branch(std::size_t k) const {
  PhaseVector V = V_[upstream_[k]];
  for (int phase = 0; phase < 3; ++phase) V[phase] *= reach_[k][phase];
  return V;
}

Sweep::Outcome Sweep::iterate(const Options& options) {
  setpoints_.clear();
  for (const Inverter& inverter : inverters) setpoints_.push_back(inverter.at(1.0));
  for (iterations_ = 1;; ++iterations_) {
    draw_load_currents(options);
    const double moved = draw_unit_currents(options.relax);
    collect_currents();
    const double change = update_voltages();
    if (change < options.tol && moved < 10 * options.tol) return Outcome::converged;
    if (std::isnan(change) && !is_finite_state()) return Outcome::diverged;
    if (iterations_ == options.max_iter) return Outcome::exhausted;
  }
}

void Sweep::draw_load_currents(const Options& options) {
  if (shunt_.empty()) {
    std::fill(I_.begin(), I_.end(), PhaseVector{});
  } else {
    for (std::size_t k = 0; k < I_.size(); ++k) I_[k] = shunt_[k] * V_[k];
  }
  for (const PlacedLoad& load : loads_) {
    I_[load.bus] += load.model.current(V_[load.bus]) * load.scale(options);
  }
}

// Moves the inverters towards what their laws ask for at the present voltages and returns the
// largest step, per unit of the rating.
double Sweep::draw_unit_currents(double relax) {
  double largest = 0;
  for (std::size_t k = 0; k < units_.size(); ++k) {
    const auto& [bus, mask, phases] = units_[k];
    const PhaseVector& V = V_[bus];
    double sum = 0;
    for (int phase = 0; phase < 3; ++phase) {
      if (mask[phase]) sum += std::sqrt(std::norm(V[phase]));
    }
    const Complex step = relax * (inverters[k].at(sum / phases / v_nom_[bus]) - setpoints_[k]);
    setpoints_[k] += step;
    largest = std::max({largest, std::abs(step.real()) / inverters[k].s_kva(),
                        std::abs(step.imag()) / inverters[k].s_kva()});
    const Complex each = std::conj(setpoints_[k]) * (1000.0 / phases);
    for (int phase = 0; phase < 3; ++phase) {
      if (mask[phase]) I_[bus][phase] -= times(each, V[phase]) / std::norm(V[phase]);
    }
  }
  return largest;
}

void Sweep::collect_currents() {
  for (std::size_t k = I_.size() - 1; k > 0; --k) I_[upstream_[k]] += I_[k] * step_down_[k];
}

// Returns the largest change, pu, or NaN when a value is not finite.
double Sweep::update_voltages() {
  double largest = 0;
  double sum = 0;  // shows a NaN, which the largest of several values hides
  const auto change = [&](std::size_t k, const PhaseVector& V) {
    const double per_square_volt = 1 / (v_nom_[k] * v_nom_[k]);
    for (int phase = 0; phase < 3; ++phase) {
      const double square = std::norm(V[phase] - V_[k][phase]) * per_square_volt;
      largest = std::max(largest, square);
      sum += square;
    }
    V_[k] = V;
  };
  change(0, v_source_ - z_[0] * I_[0]);
  for (std::size_t k = 1; k < V_.size(); ++k) change(k, through_branch(k) - z_[k] * I_[k]);
  if (!std::isfinite(sum) || !all_finite(I_[0])) return std::numeric_limits<double>::quiet_NaN();
  return std::sqrt(largest);
}

bool Sweep::is_finite_state() const {
  return all_finite(I_[0]) && std::all_of(V_.begin(), V_.end(), all_finite);
}

}  // namespace der::loadflow3ph
