#include "loadflow/capability.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <tuple>

#include "base/error.h"
#include "base/numbers.h"
#include "base/texts.h"
#include "circuit/equipment.h"
#include "loadflow/phasors.h"
#include "loadflow/var_compensator.h"
#include "machines/dfig.h"

namespace capability {

namespace {

constexpr double limit_tolerance = 1e-6;    // Mvar
constexpr double voltage_tolerance = 1e-6;  // per unit
constexpr double moved_limit = 1e-7;        // Mvar

std::optional<LimitMode> limit_mode(const Dipole& dipole) {
  if (!dipole.holdsVoltage()) return std::nullopt;
  if (compensation::var_kind(dipole)) return std::nullopt;  // regulated with the compensation
  const std::string word = equipment::word(dipole, "qlimMode");
  if (word == "fixed") return LimitMode::fixed;
  if (word == "curve") return LimitMode::curve;
  if (word == "dfig") return LimitMode::dfig;
  return std::nullopt;
}

std::string fixed3(double x) { return numbers::fixed(x, 3); }

void configure(Capability& generator) {
  if (generator.limit == 0) {
    generator.d.setType("PVbus");
    generator.d.V = generator.set_point.V;
    generator.d.Qgen = generator.set_point.Qgen;
  } else {
    generator.d.setType("PQbus");
    generator.d.Qgen = generator.qlim;
  }
}

// What the last load flow asks of a generator: to be held at a limit that it left behind, to follow
// the limit at which it is held, or to hold its voltage again once that needs less of it. False
// when it can stay as it is. With `closing`, nothing happens that could bring it beyond a limit.
bool adjust(Capability& generator, bool closing) {
  const Range range = generator.limits();
  if (generator.limit == 0) {
    const bool over = generator.d.Qgen > range.Qmax + limit_tolerance;
    if (!over && !(generator.d.Qgen < range.Qmin - limit_tolerance)) return false;
    generator.limit = over ? 1 : -1;
    generator.qlim = over ? range.Qmax : range.Qmin;
    return true;
  }
  const double above = generator.v() - generator.set_point.V / generator.d.network.Ubase;
  if (!closing && generator.limit * above > voltage_tolerance) {
    generator.limit = 0;
    return true;
  }
  const double output = generator.limit > 0 ? range.Qmax : range.Qmin;
  const double more = generator.limit * (output - generator.qlim);
  if (closing ? !(more < -limit_tolerance) : !(std::abs(more) > moved_limit)) return false;
  generator.qlim = output;
  return true;
}

bool adjust(const std::vector<Capability*>& generators, bool closing) {
  bool changed = false;
  for (Capability* generator : generators) changed = adjust(*generator, closing) || changed;
  return changed;
}

using State = std::vector<std::pair<int, double>>;

State state_of(const std::vector<Capability*>& generators) {
  State state;
  for (const Capability* generator : generators) {
    state.emplace_back(generator->limit, generator->qlim);
  }
  return state;
}

State rounded(State state) {
  for (auto& [limit, output] : state) output = numbers::round(output, 6);
  return state;
}

void restore(const std::vector<Capability*>& generators, const State& state) {
  for (std::size_t i = 0; i < generators.size(); ++i) {
    std::tie(generators[i]->limit, generators[i]->qlim) = state[i];
  }
}

// Runs the load flow until no generator has to change. When they go round in circles, those that
// are held stay so from then on, and the last load flow leaves no generator beyond its limits.
void settle(Network& network, const std::vector<Capability*>& generators, const LoadFlow& inner) {
  constexpr int patience = 30;
  int last_run = patience;
  bool closing = false;
  std::set<State> seen;
  for (int run = 1;; ++run) {
    for (Capability* generator : generators) configure(*generator);
    inner(network);
    if (!network.converged.value_or(false)) return;
    const State computed = state_of(generators);
    if (!adjust(generators, closing)) return;
    if (closing && run >= last_run) return;
    if (closing || (seen.insert(rounded(state_of(generators))).second && run < last_run)) continue;
    closing = true;
    last_run = run + patience + static_cast<int>(generators.size());
    restore(generators, computed);
    if (!adjust(generators, closing)) return;
  }
}

// A generator that was held is a generator again, with the current of its net power.
void make_generator(Dipole& d, bool converged) {
  if (d.kind() != Kind::PQbus) return;
  d.setType("PVbus");
  if (converged && d.V > 0) write_phasors(d, {d.Pgen - d.Pload, d.Qgen - d.Qload});
}

void write_tags(const Capability& generator, const Range& range) {
  constexpr double unlimited = 1e9;
  auto& tags = generator.d.out_tags;
  tags["gen-qmin"] = std::isfinite(range.Qmin) ? range.Qmin : -unlimited;
  tags["gen-qmax"] = std::isfinite(range.Qmax) ? range.Qmax : unlimited;
  tags["gen-limit"] = static_cast<double>(generator.limit);
  if (const auto efd = generator.efd()) tags["gen-efd"] = *efd;
}

void warn(const Capability& generator, const Range& range, std::vector<std::string>& warnings) {
  const Dipole& d = generator.d;
  const double apparent_power = std::hypot(d.Pgen, d.Qgen);
  if (generator.limit != 0) {
    warnings.push_back(texts::format(
        "%s : réactif en butée %s (%s Mvar) : tension %s pu au lieu de %s pu",
        {generator.name, generator.limit > 0 ? "haute" : "basse", fixed3(generator.qlim),
         fixed3(generator.v()), fixed3(generator.set_point.V / d.network.Ubase)}));
  } else if (d.kind() == Kind::SlackBus &&
             !(range.Qmin - limit_tolerance <= d.Qgen && d.Qgen <= range.Qmax + limit_tolerance)) {
    warnings.push_back(texts::format(
        "%s (balancier) : réactif %s Mvar hors de sa courbe de capacité [%s ; %s] Mvar",
        {generator.name, fixed3(d.Qgen), fixed3(range.Qmin), fixed3(range.Qmax)}));
  }
  if (generator.pmax > 0 && d.Pgen > generator.pmax + 1e-6) {
    warnings.push_back(texts::format("%s : puissance active %s MW supérieure à Pmax = %s MW",
                                     {generator.name, fixed3(d.Pgen), fixed3(generator.pmax)}));
  }
  constexpr double margin = 1.0001;  // of the rated current
  if (generator.mode == LimitMode::curve &&
      apparent_power > generator.sn * std::max(generator.v(), 1e-6) * margin) {
    warnings.push_back(texts::format(
        "%s : courant statorique supérieur au courant nominal (S = %s MVA, Sn = %s MVA)",
        {generator.name, fixed3(apparent_power), fixed3(generator.sn)}));
  }
}

}  // namespace

Capability::Capability(Dipole& dipole, LimitMode limit_mode)
    : d(dipole),
      name(equipment::label(dipole, "G")),
      mode(limit_mode),
      sn(equipment::number(dipole, "Sn", 0.0)),
      xd(equipment::number(dipole, "Xdsync", 1.8)),
      efmax(equipment::number(dipole, "Efdmax", 2.5)),
      uel(equipment::number(dipole, "uel", 0.4)),
      pmax(equipment::number(dipole, "Pmax", 0.0)),
      qmax_fix(equipment::number(dipole, "Qmax", INF)),
      qmin_fix(equipment::number(dipole, "Qmin", -INF)),
      set_point(dipole.set_point.value_or(SetPoint{dipole.V, dipole.Qgen})) {
  if (mode == LimitMode::curve && !(sn > 0)) {
    throw value_error(
        texts::format("générateur %s : courbe de capacité sans puissance nominale Sn", {name}));
  }
}

double Capability::v() const { return d.V / d.network.Ubase; }

Range Capability::limits() const {
  if (mode == LimitMode::fixed) return {qmin_fix, qmax_fix};
  const double voltage = v();
  if (mode == LimitMode::dfig) {
    const dfig::Range range = dfig::q_limits(d, voltage);
    return {range.Qmin, range.Qmax};
  }
  const double p = std::abs(d.Pgen) / sn;
  const double x = std::max(xd, 1e-6);
  // Half chord of a circle around the axis of reactive power, at the active power p.
  const auto chord = [p](double radius) {
    return std::sqrt(std::max(0.0, radius * radius - p * p));
  };
  const double stator = chord(voltage);
  const double field = chord(voltage * efmax / x) - voltage * voltage / x;
  const double under_excitation = uel * voltage * voltage;
  return {std::max(-stator, -under_excitation) * sn, std::min(stator, field) * sn};
}

std::optional<double> Capability::efd() const {
  const double voltage = v();
  if (!(sn > 0) || !(voltage > 0)) return std::nullopt;
  const Complex current = std::conj(Complex(d.Pgen, d.Qgen) / sn / voltage);
  const double emf = std::abs(voltage + Complex(0, xd) * current);
  return std::isfinite(emf) ? std::optional(emf) : std::nullopt;
}

std::vector<Capability> collect(Network& network) {
  std::vector<Capability> generators;
  for (Dipole* dipole : network.networkComponents) {
    if (const auto mode = limit_mode(*dipole)) generators.emplace_back(*dipole, *mode);
  }
  return generators;
}

void solve_load_flow(Network& network, const LoadFlow& inner) {
  std::vector<Capability> generators = collect(network);
  std::vector<Capability*> regulated;  // the slack bus keeps its voltage in any case
  for (Capability& generator : generators) {
    if (generator.d.kind() != Kind::PVbus) continue;
    generator.d.set_point = generator.set_point;  // for the next call
    regulated.push_back(&generator);
  }
  settle(network, regulated, inner);

  const bool converged = network.converged.value_or(false);
  for (const Capability* generator : regulated) make_generator(generator->d, converged);
  for (const Capability& generator : generators) {
    const Range range = generator.limits();
    write_tags(generator, range);
    if (converged) warn(generator, range, network.warnings);
  }
}

}  // namespace capability
