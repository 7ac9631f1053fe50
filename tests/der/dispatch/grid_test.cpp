#include "plans.h"

namespace {

using namespace der::dispatch;

TEST(Grid, PaysForEnergyCarbonAndItsHighestHour) {
  DispatchProblem problem = site({10, 30}, {100});
  problem.dt_h = 0.5;
  problem.carbon_price = 10;
  problem.grid->demand_charge = 1000;
  const DispatchResult result = solve_dispatch(problem);
  EXPECT_NEAR(result.cost, 20 * 106 + 30 * 1000, 1e-6);
  EXPECT_NEAR(value(result.breakdown, "achats réseau"), 2000, 1e-6);
  EXPECT_NEAR(value(result.breakdown, "tarif de puissance"), 30000, 1e-6);
  EXPECT_NEAR(value(result.breakdown, "CO2"), 120, 1e-6);
  EXPECT_NEAR(value(result.kpi, "CO2 (kg)"), 12, 1e-9);
}

TEST(Grid, BuysOrSellsInAStep) {
  struct Case {
    Series price_import, price_export;
    double sun, cost;
  };
  const Case cases[] = {
      {{50, 50}, {80}, 5, 500},  // selling dearer than buying is no way to earn
      {{50, 50}, {50}, 5, 500},  // nor is doing both for nothing
      {{50, -20}, {0, 60}, 25, -900},
      {{-20, -20}, {0}, 25, -400},  // paid for taking power, the site leaves its sun
  };
  for (const Case& c : cases) {
    DispatchProblem problem = site({10, 10}, c.price_import);
    problem.grid->price_export = c.price_export;
    problem.grid->p_export_max = 100;
    problem.renewables = {{.name = "PV", .p_avail = {c.sun, c.sun}}};
    const DispatchResult result = solve_dispatch(problem);
    EXPECT_NEAR(result.cost, c.cost, 1e-5);
    for (int t = 0; t < 2; ++t) {
      EXPECT_LT(std::min(result.schedule.grid_import[t], result.schedule.grid_export[t]), 1e-6);
    }
  }
}

// 5 kW are to be ready, and nothing can be bought.
TEST(Grid, HoldsASaleThatCanStopAsReserve) {
  DispatchProblem problem = site({0}, {100});
  problem.reserve_ren_frac = 0.5;
  problem.renewables = {{.name = "PV", .p_avail = {10}}};
  problem.grid->price_export = {-1};
  problem.grid->p_import_max = 0;
  problem.grid->p_export_max = 20;
  expect_near(solve_dispatch(problem).schedule.grid_export, {5});
}

// However dear power is sold, a load has no more to give than itself.
TEST(Flexibility, IsNoMoreThanTheLoad) {
  DispatchProblem problem = site({100, 100}, {100});
  problem.demand.curtail_max_frac = problem.demand.shift_max_frac = 0.6;
  problem.grid->price_export = {10000, 0};
  problem.grid->p_export_max = 1000;
  EXPECT_NEAR(solve_dispatch(problem).schedule.grid_export[0], 0, 1e-6);
}

TEST(Flexibility, MovesCurtailsAndShedsLoad) {
  DispatchProblem problem = site({50, 50}, {100, 10});
  problem.demand.shift_max_frac = 0.2;
  DispatchResult result = solve_dispatch(problem);
  EXPECT_NEAR(result.cost, 40 * 100 + 60 * 10 + 10 * 5, 1e-6);
  expect_near(result.series.at("shift_down"), {10, 0});
  expect_near(result.series.at("shift_up"), {0, 10});

  problem.demand.curtail_max_frac = 0.1;
  problem.demand.curtail_cost = 30;
  result = solve_dispatch(problem);
  expect_near(result.series.at("curtail"), {5, 0});
  EXPECT_NEAR(value(result.breakdown, "effacement"), 150, 1e-6);
  EXPECT_NEAR(value(result.kpi, "énergie servie (kWh)"), 95, 1e-6);

  problem.grid->p_import_max = 40;
  problem.demand.shift_max_frac = 0;
  result = solve_dispatch(problem);
  expect_near(result.series.at("shed"), {5, 5});
  EXPECT_NEAR(value(result.breakdown, "délestage"), 10 * 5000, 1e-6);
}

// Meters show a little production at night as load, and the load of a site with panels as negative.
TEST(Flexibility, TakesPowersBelowZero) {
  DispatchProblem problem = site({-20, 10}, {100});
  problem.grid->p_export_max = 100;
  problem.demand.shift_max_frac = problem.demand.curtail_max_frac = 0.1;
  problem.renewables = {{.name = "PV", .p_avail = {-0.001, 0}}};
  const DispatchResult result = solve_dispatch(problem);
  expect_near(result.schedule.grid_export, {20, 0});
  EXPECT_EQ(value(result.kpi, "écrêtement renouvelable (kWh)"), 0);
  EXPECT_EQ(value(result.kpi, "énergie servie (kWh)"), 10);

  problem.grid->p_export_max = 5;
  expect_near(solve_dispatch(problem).schedule.unused, {15, 0});
}

}  // namespace
