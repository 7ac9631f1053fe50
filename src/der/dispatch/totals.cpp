#include "der/dispatch/totals.h"

#include <numeric>

namespace der::dispatch {

double Totals::energy(const Series& power) const { return sum(power) * problem.dt_h; }

double Totals::value(const Series& power, const Series& price) const {
  return std::inner_product(power.begin(), power.end(), price.begin(), 0.0) * problem.dt_h;
}

double Totals::fuel(std::size_t genset) const {
  const Genset& data = problem.gensets[genset];
  const Schedule::GensetSteps& steps = schedule.gensets[genset];
  return data.f0 * data.p_rated * energy(steps.u) + data.f1 * energy(steps.p);
}

double Totals::co2() const {
  double sum = 0;
  for (std::size_t k = 0; k < problem.gensets.size(); ++k) {
    sum += fuel(k) * problem.gensets[k].co2_kg_per_l;
  }
  if (problem.grid) sum += energy(schedule.grid_import) * problem.grid->co2_kg_per_kwh;
  return sum;
}

}  // namespace der::dispatch
