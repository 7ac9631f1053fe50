#include "der/opf/tangents.h"

#include <algorithm>
#include <array>

namespace der::opf {

Tangents::Tangents(const Programme& programme) : kv2_(programme.kv * programme.kv) {
  for (std::size_t k = 0; k < programme.branches.size(); ++k) {
    const double ohm = programme.branches[k].charged_ohm();
    if (ohm == 0) continue;
    for (int step = 0; step < programme.steps.count; ++step) {
      places_.push_back({programme.P[k][step], programme.Q[k][step], programme.L[k][step], ohm});
    }
  }
}

void Tangents::add(milp::Model& model, const Tangent& tangent) const {
  const auto& [place, at] = tangent;
  const std::array<milp::Coefficient, 3> row = {
      {{place.L, 1.0}, {place.P, -2 * at.real() / kv2_}, {place.Q, -2 * at.imag() / kv2_}}};
  model.add_row(row, -std::norm(at) / kv2_, INF);
}

void Tangents::add_found(milp::Model& model) const {
  for (const Tangent& tangent : found_) add(model, tangent);
}

bool Tangents::add_broken(milp::Model& model, const Series& x) {
  constexpr double precision = 5e-3;
  const std::size_t before = found_.size();
  for (const Place& place : places_) {
    const Complex power(x[place.P], x[place.Q]);
    const double least = std::norm(power) / kv2_;
    if (least - x[place.L] <= std::max(least_current, precision * least)) continue;
    found_.push_back({place, power});
    add(model, found_.back());
  }
  return found_.size() > before;
}

bool Tangents::are_exceeded(const Series& x) const {
  constexpr double smallest_loss = 1e-5;  // MW
  return std::ranges::any_of(places_, [&](const Place& place) {
    const double parabola = std::norm(Complex(x[place.P], x[place.Q])) / kv2_;
    return x[place.L] * place.ohm > smallest_loss && x[place.L] > 1.2 * parabola;
  });
}

}  // namespace der::opf
