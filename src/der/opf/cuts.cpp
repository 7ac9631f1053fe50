#include "der/opf/cuts.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/error.h"

namespace der::opf {

Cuts::Cuts(const Programme& programme) : square_(programme.square) {
  for (std::size_t k = 0; k < programme.branches.size(); ++k) {
    if (programme.branches[k].charged_ohm() == 0) continue;
    for (int step = 0; step < programme.steps.count; ++step) {
      currents_.push_back({programme.P[k][step], programme.Q[k][step], programme.L[k][step]});
    }
  }
  const auto add_ratings = [&](const auto& units) {
    for (const UnitColumns& unit : units) {
      for (std::size_t step = 0; step < unit.q.size(); ++step) {
        ratings_.push_back({unit.p[step], unit.q[step], unit.s});
      }
    }
  };
  add_ratings(programme.renewables);
  add_ratings(programme.storages);
}

void Cuts::add_found(milp::Model& model) const {
  for (const Cut& cut : found_) model.add_row(cut.entries, cut.least, INF);
}

void Cuts::add_tangents(const Series& x) {
  constexpr double precision = 5e-3;
  constexpr double unlimited = 1e20;  // to the solver, which would leave the tangent out
  for (const auto& [P, Q, L] : currents_) {
    const double least = std::norm(Complex(x[P], x[Q])) / square_;
    if (least - x[L] <= std::max(least_square, precision * least)) continue;
    if (least >= unlimited) throw value_error("opf : puissance infinie");
    found_.push_back({{{L, 1.0}, {P, -2 * x[P] / square_}, {Q, -2 * x[Q] / square_}}, -least});
  }
}

void Cuts::add_sides(const Series& x) {
  constexpr double precision = 1e-6;  // MVA
  constexpr int sides = 12;
  constexpr double width = 2 * std::numbers::pi / sides;
  for (const auto& [p, q, s] : ratings_) {
    const double side = std::floor(std::atan2(x[q], x[p]) / width);
    const Complex normal = std::polar(1.0, (side + 0.5) * width);
    const double most = s * std::cos(width / 2);
    if (x[p] * normal.real() + x[q] * normal.imag() <= most + precision) continue;
    found_.push_back({{{p, -normal.real()}, {q, -normal.imag()}}, -most});
  }
}

bool Cuts::add_broken(milp::Model& model, const Series& x) {
  const std::size_t before = found_.size();
  add_tangents(x);
  add_sides(x);
  for (std::size_t k = before; k < found_.size(); ++k) {
    model.add_row(found_[k].entries, found_[k].least, INF);
  }
  return found_.size() > before;
}

}  // namespace der::opf
