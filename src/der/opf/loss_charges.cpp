#include "der/opf/loss_charges.h"

#include <algorithm>
#include <cmath>

namespace der::opf {

std::vector<Place> burning(const Programme& programme, const Series& x) {
  constexpr double smallest_loss = 1e-5;  // MW
  std::vector<Place> places;
  for (std::size_t k = 0; k < programme.branches.size(); ++k) {
    const double ohm = programme.branches[k].charged_ohm();
    if (ohm == 0) continue;
    for (int step = 0; step < programme.steps.count; ++step) {
      const double current = x[programme.L[k][step]];
      const Complex power(x[programme.P[k][step]], x[programme.Q[k][step]]);
      const bool is_exceeded = current > 1.01 * std::norm(power) / programme.square;
      if (is_exceeded && current * ohm > smallest_loss) places.push_back({k, step});
    }
  }
  return places;
}

Series voltage_drops(const Programme& programme) {
  std::vector<Complex> z(programme.tree.names.size());  // of the way from the source
  Series drops;
  for (const Branch& branch : programme.branches) {
    const Complex own(branch.r, branch.x);
    drops.push_back(std::norm(own) + 2 * (z[branch.i] * std::conj(own)).real());
    z[branch.j] = z[branch.i] + own;
  }
  return drops;
}

LossCharges::LossCharges(const Programme& programme)
    : programme_(programme),
      factors_(programme.branches.size(), Series(programme.steps.count)),
      powers_(programme.branches.size(), std::vector<Complex>(programme.steps.count)) {
  const OPFProblem& problem = programme.problem;
  double curtailing = programme.surplus_charge;
  for (const OPFRenewable& source : problem.renewables) {
    curtailing = std::max(curtailing, source.curtail_cost);
  }
  const double buying = std::ranges::max(problem.price_import);
  least_ =
      std::max({problem.loss_penalty, 1 + curtailing, 1 - std::ranges::min(problem.price_import)});
  const double most = std::max(buying, std::ranges::max(problem.price_export)) + curtailing;
  const Series drops = voltage_drops(programme);
  Series ohms(programme.tree.names.size());  // of the way from the source
  for (std::size_t k = 0; k < programme.branches.size(); ++k) {
    const Branch& branch = programme.branches[k];
    ohms[branch.j] = ohms[branch.i] + branch.r;
    const double ohm = std::max(ohms[branch.j], branch.charged_ohm());
    savings_.push_back(ohm > 0 ? std::max(0.0, most * drops[k] / (2 * ohm)) : 0);
  }
}

void LossCharges::add_to(milp::Model& model, const Voltages& v) const {
  for (std::size_t k = 0; k < programme_.branches.size(); ++k) {
    const Branch& branch = programme_.branches[k];
    const Series currents = programme_.currents(v[branch.i]);
    model.add_cost(programme_.L[k],
                   scaled(currents, least_ * branch.charged_ohm() * programme_.steps.per_mw()));
    for (int step = 0; step < programme_.steps.count; ++step) {
      if (factors_[k][step] == 0) continue;
      const double charge =
          currents[step] * factors_[k][step] * savings_[k] * programme_.steps.per_mw();
      const Complex slope = 2 * charge / programme_.square * powers_[k][step];
      model.cost[programme_.L[k][step]] += charge;
      model.cost[programme_.P[k][step]] -= slope.real();
      model.cost[programme_.Q[k][step]] -= slope.imag();
    }
  }
}

bool LossCharges::raise(const std::vector<Place>& places) {
  return std::ranges::all_of(places, [&](const Place& place) {
    double& factor = factors_[place.branch][place.step];
    factor = factor == 0 ? 1 : 10 * factor;
    return factor <= 100;
  });
}

void LossCharges::raise_all() {
  for (Series& factors : factors_) {
    for (double& factor : factors) factor = std::max(factor, 1.0);
  }
}

bool LossCharges::follow(const Series& x) {
  constexpr double precision = 0.01;
  bool has_moved = false;
  for (std::size_t k = 0; k < programme_.branches.size(); ++k) {
    for (int step = 0; step < programme_.steps.count; ++step) {
      if (factors_[k][step] == 0) continue;
      const Complex power(x[programme_.P[k][step]], x[programme_.Q[k][step]]);
      const double moved = std::abs(power - powers_[k][step]);
      has_moved = has_moved || moved > precision * std::abs(power);
      powers_[k][step] = power;
    }
  }
  return has_moved;
}

}  // namespace der::opf
