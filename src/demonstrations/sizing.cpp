#include "der/sizing/sizing.h"

#include "base/numbers.h"
#include "demonstrations/demonstrations.h"
#include "demonstrations/output.h"
#include "demonstrations/profiles.h"
#include "demonstrations/stopwatch.h"

namespace {

// Homes without a grid in the climate of Dakar, with turbines 30 m above the ground.
der::SizingProblem isolated_homes() {
  const profiles::TypicalDays days = profiles::typical_days();
  der::SizingProblem problem{.weights = days.weights};
  for (std::size_t month = 0; month < days.weights.size(); ++month) {
    problem.load.push_back(profiles::residential_load(100));
    problem.pv_pu.push_back(profiles::pv_power(days.ghi[month], days.temp[month]));
    Series& wind = problem.wt_pu.emplace_back();
    for (const double speed : days.wind[month]) {
      wind.push_back(profiles::wind_power(profiles::shear(speed, 10, 30)));
    }
  }
  return problem;
}

}  // namespace

void demo_sizing(const std::string&) {
  print("== Dimensionnement optimal (MILP, 12 jours types + journée défavorable) ==");
  der::SizingProblem problem = isolated_homes();
  const auto solve = [&](const std::string& design) {
    const Stopwatch stopwatch;
    const std::string summary = der::solve_sizing(problem).summary();
    print("  " + design + " (" + numbers::fixed(stopwatch.seconds(), 0) + " s) : " + summary);
  };
  problem.fixed = {{"pv", 0}, {"wt_n", 0}, {"bat_e", 0}, {"bat_p", 0}};
  solve("diesel seul");
  problem.fixed = {};
  solve("hybride PV/éolien/batteries/diesel");
}
