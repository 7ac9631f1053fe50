#include "der/opf/tangents.h"

#include <algorithm>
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
    for (const double share : problem.mags) {
      everywhere_.push_back(std::polar(1.0, angle) * (share * programme.s_max));
    }
  }
  const double nominal = programme.kv * programme.kv;
  for (std::size_t k = 0; k < programme.branches.size(); ++k) {
    const Branch& branch = programme.branches[k];
    for (int step = 0; step < programme.steps.count; ++step) {
      places_.push_back({.P = programme.P[k][step],
                         .Q = programme.Q[k][step],
                         .L = programme.L[k][step],
                         .V = programme.V[branch.i][step],
                         .ohm = branch.charged_ohm(),
                         .v = nominal,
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

void Tangents::add(milp::Model& model, const Place& place, Complex at) {
  const std::array<milp::Coefficient, 3> row = {
      {{place.L, 1.0}, {place.P, -2 * at.real() / place.v}, {place.Q, -2 * at.imag() / place.v}}};
  model.add_row(row, -std::norm(at) / place.v, INF);
}

bool Tangents::falls_short(const Place& place, const Series& x, double least) {
  constexpr double smallest_loss = 1e-6;  // MW
  constexpr double precision = 5e-3;
  const double missing = least - x[place.L];
  return missing * place.ohm > smallest_loss && missing > precision * least;
}

bool Tangents::add_given(milp::Model& model, const Series& x) {
  bool broken = false;
  for (Place& place : places_) {
    const Complex power = power_at(x, place.P, place.Q);
    const std::size_t tangent = tightest(place, power, false);
    if (tangent == place.added.size() || place.added[tangent]) continue;
    const double below = std::norm(power - touching(place, tangent));
    if (!falls_short(place, x, (std::norm(power) - below) / place.v)) continue;
    add(model, place, touching(place, tangent));
    place.added[tangent] = true;
    broken = true;
  }
  return broken;
}

bool Tangents::add_own(milp::Model& model, const Series& x) const {
  bool broken = false;
  for (const Place& place : places_) {
    const Complex power = power_at(x, place.P, place.Q);
    if (!falls_short(place, x, std::norm(power) / place.v)) continue;
    add(model, place, power);
    broken = true;
  }
  return broken;
}

bool Tangents::add_broken(milp::Model& model, const Series& x) {
  return add_given(model, x) || (moves_ > 0 && add_own(model, x));
}

void Tangents::add_nearest(milp::Model& model, const Series& x, int number) {
  for (Place& place : places_) {
    const Complex power = power_at(x, place.P, place.Q);
    for (int k = 0; k < number; ++k) {
      const std::size_t tangent = tightest(place, power, true);
      if (tangent == place.added.size()) break;
      add(model, place, touching(place, tangent));
      place.added[tangent] = true;
    }
  }
}

bool Tangents::are_exceeded(const Series& x) const {
  constexpr double smallest_loss = 1e-5;  // MW
  return std::any_of(places_.begin(), places_.end(), [&](const Place& place) {
    const double parabola = std::norm(power_at(x, place.P, place.Q)) / place.v;
    return x[place.L] * place.ohm > smallest_loss && x[place.L] > 1.2 * parabola;
  });
}

}  // namespace der::opf
