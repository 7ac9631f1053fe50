#include "der/feeder/result.h"

#include <algorithm>
#include <numeric>

#include "base/numbers.h"
#include "base/texts.h"

namespace der {
namespace {

template <class Better>
LoadFlowResult::Extreme extreme(const LoadFlowResult& result, Better better) {
  const double* best = nullptr;
  std::size_t best_bus = 0;
  for (std::size_t bus = 0; bus < result.v_pu.size(); ++bus) {
    for (const double& v : result.v_pu[bus]) {
      if (std::isnan(v) || (best && !better(v, *best))) continue;
      best = &v;
      best_bus = bus;
    }
  }
  if (!best) throw value_error("aucun noeud n'a de tension");
  return {*best, best_bus, PHASES[best - result.v_pu[best_bus].data()]};
}

}  // namespace

Complex LoadFlowResult::losses() const {
  return std::accumulate(loss_branch.begin(), loss_branch.end(), Complex());
}

LoadFlowResult::Extreme LoadFlowResult::v_min() const { return extreme(*this, std::less()); }

LoadFlowResult::Extreme LoadFlowResult::v_max() const { return extreme(*this, std::greater()); }

double LoadFlowResult::v_mean(std::size_t bus) const {
  double sum = 0;
  int phases = 0;
  for (const double v : v_pu[bus]) {
    if (std::isnan(v)) continue;
    sum += v;
    ++phases;
  }
  return sum / phases;
}

const std::array<double, 3>& LoadFlowResult::bus(const std::string& name) const {
  const auto found = std::find(names->buses.begin(), names->buses.end(), name);
  if (found == names->buses.end()) throw value_error("noeud " + name + " inconnu");
  return v_pu[found - names->buses.begin()];
}

std::string LoadFlowResult::summary() const {
  const auto power = [](double x) { return numbers::fixed(x, 2); };
  const auto voltage = [this](const Extreme& v) {
    return numbers::fixed(v.value, 4) + " pu (" + names->buses[v.bus] + "." + v.phase + ")";
  };
  return texts::format(
      "Source : P = %s kW, Q = %s kvar ; pertes = %s kW / %s kvar ; Vmin = %s, Vmax = %s ; %s "
      "itérations",
      {power(S_source.real()), power(S_source.imag()), power(losses().real()),
       power(losses().imag()), voltage(v_min()), voltage(v_max()), iterations});
}

}  // namespace der
