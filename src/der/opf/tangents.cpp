#include "der/opf/tangents.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace der::opf {
namespace {

Complex power_at(const Series& x, int P, int Q) { return {x[P], x[Q]}; }

}  // namespace

Tangents::Tangents(const Programme& programme) {
  const OPFProblem& problem = programme.problem;
  for (int k = 0; k < problem.n_angles; ++k) {
    const double angle = 2 * std::numbers::pi * k / problem.n_angles;
    for (const double share : problem.mags) everywhere_.push_back(std::polar(share, angle));
  }
  // No loss is counted too high before the voltages are known.
  const double highest = std::pow(problem.v_max * programme.kv, 2);
  for (std::size_t k = 0; k < programme.branches.size(); ++k) {
    const Branch& branch = programme.branches[k];
    if (branch.charged_ohm() == 0) continue;
    for (int step = 0; step < programme.steps.count; ++step) {
      places_.push_back({.P = programme.P[k][step],
                         .Q = programme.Q[k][step],
                         .L = programme.L[k][step],
                         .V = programme.V[branch.i][step],
                         .ohm = branch.charged_ohm(),
                         .s = programme.s_max[branch.j],
                         .v = highest,
                         .found = {},
                         .added = {}});
    }
  }
}

void Tangents::move_to(const Series& x) {
  ++moves_;
  for (Place& place : places_) {
    place.v = x[place.V];
    place.found.push_back(power_at(x, place.P, place.Q));
  }
}

void Tangents::begin() {
  for (Place& place : places_) place.added.assign(everywhere_.size() + moves_, false);
}

// The tangent at S' lies |S - S'|² below the parabola at S.
std::size_t Tangents::tightest(const Place& place, Complex power, bool new_ones) const {
  std::size_t best = place.added.size();
  double nearest = std::numeric_limits<double>::infinity();
  for (std::size_t tangent = 0; tangent < place.added.size(); ++tangent) {
    if (new_ones && place.added[tangent]) continue;
    const double distance = std::norm(power - touching(place, tangent));
    if (distance < nearest) {
      nearest = distance;
      best = tangent;
    }
  }
  return best;
}

void Tangents::add(milp::Model& model, const Place& place, Complex at, double v) {
  const std::array<milp::Coefficient, 3> row = {
      {{place.L, 1.0}, {place.P, -2 * at.real() / v}, {place.Q, -2 * at.imag() / v}}};
  model.add_row(row, -std::norm(at) / v, INF);
}

bool Tangents::falls_short(const Place& place, const Series& x, double least) {
  constexpr double precision = 5e-3;
  return least - x[place.L] > std::max(least_current, precision * least);
}

bool Tangents::add_tightest(milp::Model& model, const Series& x) {
  bool broken = false;
  for (Place& place : places_) {
    const Complex power = power_at(x, place.P, place.Q);
    const std::size_t tangent = tightest(place, power, false);
    if (tangent == place.added.size() || place.added[tangent]) continue;
    const double below = std::norm(power - touching(place, tangent));
    if (!falls_short(place, x, (std::norm(power) - below) / place.v)) continue;
    add(model, place, touching(place, tangent), place.v);
    place.added[tangent] = true;
    broken = true;
  }
  return broken;
}

bool Tangents::add_at_own_powers(milp::Model& model, const Series& x) const {
  bool broken = false;
  for (const Place& place : places_) {
    const Complex power = power_at(x, place.P, place.Q);
    const double v = x[place.V];
    if (!falls_short(place, x, std::norm(power) / v)) continue;
    add(model, place, power, v);
    broken = true;
  }
  return broken;
}

bool Tangents::add_broken(milp::Model& model, const Series& x) {
  return add_tightest(model, x) || add_at_own_powers(model, x);
}

void Tangents::add_nearest(milp::Model& model, const Series& x, int number) {
  for (Place& place : places_) {
    const Complex power = power_at(x, place.P, place.Q);
    for (int k = 0; k < number; ++k) {
      const std::size_t tangent = tightest(place, power, true);
      if (tangent == place.added.size()) break;
      add(model, place, touching(place, tangent), place.v);
      place.added[tangent] = true;
    }
  }
}

bool Tangents::are_exceeded(const Series& x) const {
  constexpr double smallest_loss = 1e-5;  // MW
  return std::any_of(places_.begin(), places_.end(), [&](const Place& place) {
    const double v = std::min(place.v, x[place.V]);
    const double parabola = std::norm(power_at(x, place.P, place.Q)) / v;
    return x[place.L] * place.ohm > smallest_loss && x[place.L] > 1.2 * parabola;
  });
}

}  // namespace der::opf
