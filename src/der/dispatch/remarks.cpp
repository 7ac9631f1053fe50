#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/texts.h"
#include "der/dispatch/programme.h"

namespace der::dispatch {
namespace {

constexpr double rounding = 1e-3;  // kW that the solver's tolerance may leave

std::string kilowatts(double power) { return numbers::fixed(power, 1) + " kW"; }

/// The highest of some powers, its step, and how many there are.
std::string extent(const Series& powers) {
  const auto most = std::ranges::max_element(powers);
  const auto steps = std::ranges::count_if(powers, [](double power) { return power > rounding; });
  return texts::format("%s au pas %d%s",
                       {kilowatts(*most), most - powers.begin(),
                        steps > 1 ? texts::format(" (%d pas en tout)", {steps}) : std::string()});
}

/// Sets that stand idle because they can't give as little as is missing.
std::vector<std::string> too_large(const DispatchProblem& problem, const Schedule& schedule) {
  std::vector<std::string> reasons;
  for (std::size_t k = 0; k < problem.gensets.size(); ++k) {
    const Genset& set = problem.gensets[k];
    const double least = set.p_min_pu * set.p_rated;
    for (std::size_t t = 0; t < schedule.shed.size(); ++t) {
      const double shed = schedule.shed[t];
      if (shed <= rounding || shed >= least || schedule.gensets[k].u[t] > 0.5) continue;
      reasons.push_back(texts::format("%s ne descend pas sous %s", {set.name, kilowatts(least)}));
      break;
    }
  }
  return reasons;
}

/// Batteries that end with energy that could have been used, since they have to.
std::vector<std::string> kept_full(const DispatchProblem& problem, const Schedule& schedule) {
  std::vector<std::string> reasons;
  for (std::size_t k = 0; k < problem.storages.size(); ++k) {
    const Storage& storage = problem.storages[k];
    const double last = schedule.storages[k].soc.back() / storage.e_kwh;
    if (!storage.cyclic || !(last > storage.soc_min + 0.01)) continue;
    reasons.push_back(texts::format("%s doit finir aussi chargée qu'au début (%s %)",
                                    {storage.name, numbers::fixed(100 * storage.soc0, 0)}));
  }
  return reasons;
}

}  // namespace

std::vector<std::string> remarks_on(const Programme& m) {
  const Schedule& schedule = m.schedule;
  std::vector<std::string> remarks;
  if (sum(schedule.shed) > 1e-4 * sum(m.flexible)) {
    std::vector<std::string> reasons = too_large(m.problem, schedule);
    for (std::string& reason : kept_full(m.problem, schedule)) reasons.push_back(std::move(reason));
    remarks.push_back(texts::format(
        "charge non servie : %s%s",
        {extent(schedule.shed), reasons.empty() ? "" : " ; " + texts::join(reasons, ", ")}));
  }
  const Series& missing = schedule.missing_reserve;
  if (std::ranges::any_of(missing, [](double power) { return power > rounding; })) {
    remarks.push_back("réserve tournante incomplète : il manque " + extent(missing));
  }
  return remarks;
}

}  // namespace der::dispatch
