#include "der/opf/laterals.h"

#include <algorithm>
#include <cmath>

#include "base/texts.h"
#include "der/milp/solver.h"

namespace der::opf {

Laterals::Laterals(const Programme& programme, const Voltages& v)
    : programme_(programme), power_(v.size()), drop_(v.size()) {
  const auto steps = static_cast<std::size_t>(programme.steps.count);
  lowest_.assign(v.size(), Series(steps, programme.v_min));
  highest_.assign(v.size(), Series(steps, programme.v_max));
  for (int bus = 0; bus < static_cast<int>(v.size()); ++bus) {
    std::vector<Complex>& drawn = drawn_.emplace_back();
    for (int step = 0; step < programme.steps.count; ++step) {
      drawn.push_back(programme.load(bus, step));
    }
  }
  for (std::size_t k = programme.laterals.size(); k-- > 0;) {
    const Branch& branch = programme.laterals[k];
    find_flow(branch, v[branch.i]);
  }
}

double squared_current(const Branch& branch, Complex delivered, double v2) {
  // Of l v² = |delivered + z l|² the smaller solution.
  const Complex z(branch.r, branch.x);
  const double b = v2 - 2 * (delivered * std::conj(z)).real();
  const double root = b * b - 4 * std::norm(z) * std::norm(delivered);
  if (std::isfinite(b) && (b <= 0 || root < 0)) return INF;
  return 2 * std::norm(delivered) / (b + std::sqrt(root));
}

void Laterals::find_flow(const Branch& branch, const Series& v) {
  const Complex z(branch.r, branch.x);
  for (std::size_t step = 0; step < v.size(); ++step) {
    const Complex delivered = drawn_[branch.j][step];
    const double current = squared_current(branch, delivered, v[step]);
    if (current == INF) {
      throw milp::InfeasibleError(programme_.model.name,
                                  texts::format("tension trop basse au noeud %s, pas %d",
                                                {programme_.tree.names[branch.j], step}),
                                  true);
    }
    const Complex power = delivered + z * current;
    const double drop = 2 * (power * std::conj(z)).real() - std::norm(z) * current;
    power_[branch.j].push_back(std::norm(power));
    drop_[branch.j].push_back(drop);
    drawn_[branch.i][step] += power;
    lowest_[branch.i][step] = std::max(lowest_[branch.i][step], lowest_[branch.j][step] + drop);
    highest_[branch.i][step] = std::min(highest_[branch.i][step], highest_[branch.j][step] + drop);
  }
}

void Laterals::add_voltages(Voltages& v) const {
  for (const Branch& branch : programme_.laterals) {
    v[branch.j] = difference(v[branch.i], drop_[branch.j]);
  }
}

Series Laterals::loss(const Voltages& v) const {
  Series loss(programme_.steps.count);
  for (const Branch& branch : programme_.laterals) {
    for (std::size_t step = 0; step < loss.size(); ++step) {
      loss[step] += 1000 * branch.r * power_[branch.j][step] / v[branch.i][step];
    }
  }
  return loss;
}

}  // namespace der::opf
