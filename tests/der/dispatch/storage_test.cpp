#include "plans.h"

namespace {

using namespace der::dispatch;

// 36 kWh for the dear hour take 45 kWh out of the store, and 50 kWh to put in.
TEST(Storage, BuysAheadWhereThatPays) {
  DispatchProblem problem = site({0, 36}, {10, 110});
  problem.storages = {{.name = "B",
                       .e_kwh = 100,
                       .p_ch_max = 100,
                       .p_dis_max = 100,
                       .eta_ch = 0.9,
                       .eta_dis = 0.8,
                       .deg_cost = 5}};
  const DispatchResult result = solve_dispatch(problem);
  EXPECT_NEAR(result.cost, 50 * 10 + 36 * 5, 1e-6);
  expect_near(result.series.at("soc_B"), {95, 50});
  EXPECT_NEAR(value(result.kpi, "cycles B"), 36 / 85.0, 1e-9);
  EXPECT_NEAR(value(result.breakdown, "usure B"), 180, 1e-6);

  problem.storages[0].cyclic = false;  // 40 of the 45 kWh are there already
  expect_near(solve_dispatch(problem).schedule.grid_import, {5 / 0.9, 0});
}

TEST(Storage, MayStayAsEmptyOrFullAsItIs) {
  struct Case {
    double soc0, offered;  // reserve that it can sell
  };
  for (const auto& [soc0, offered] : {Case{0.05, 0}, {0.1, 0}, {0.95, 10}, {1, 10}}) {
    DispatchProblem problem = site({50, 50});
    problem.reserve_price = 1;
    problem.storages = {
        {.name = "B", .e_kwh = 100, .p_ch_max = 100, .p_dis_max = 10, .soc0 = soc0}};
    const DispatchResult result = solve_dispatch(problem);  // an island at night
    expect_near(result.schedule.storages[0].soc, {100 * soc0, 100 * soc0});
    expect_near(result.schedule.reserve_offer, {offered, offered});
  }
}

// 100 kW of sun that nobody needs, at 100 F for each kWh not taken. The store has room for 90 kWh;
// more can only be burnt by discharging at the same time.
TEST(Storage, DoesNotChargeAndDischargeAtOnce) {
  DispatchProblem problem = site({0});
  problem.renewables = {{.name = "PV", .p_avail = {100}, .curtail_cost = 100}};
  problem.storages = {{.name = "B",
                       .e_kwh = 100,
                       .p_ch_max = 100,
                       .p_dis_max = 100,
                       .eta_ch = 0.5,
                       .eta_dis = 0.5,
                       .deg_cost = 0}};
  DispatchResult result = solve_dispatch(problem);
  EXPECT_NEAR(result.cost, 1000, 1e-5);
  EXPECT_NEAR(result.schedule.storages[0].pd[0], 0, 1e-6);
  problem.binary_storage = false;
  result = solve_dispatch(problem);
  EXPECT_NEAR(result.cost, 250, 1e-5);
  EXPECT_NEAR(result.schedule.storages[0].pd[0], 2.5, 1e-6);
}

// Committing the sets takes longer than that, and burning the surplus in the battery would pay.
TEST(Storage, HasAPlanInTime) {
  DispatchProblem problem = site({});
  problem.renewables = {{.name = "PV", .curtail_cost = 100}};
  for (int hour = 0; hour < 48; ++hour) {
    problem.demand.load.push_back(500 + hour * 37 % 101);
    problem.renewables[0].p_avail.push_back(hour % 24 > 8 && hour % 24 < 18 ? 1800 : 0);
  }
  for (int k = 0; k < 8; ++k) {
    problem.gensets.push_back(
        {.name = "DG" + std::to_string(k), .p_rated = 120.0 + k, .min_up = 4, .min_down = 3});
  }
  problem.storages = {
      {.name = "B", .e_kwh = 1000, .p_ch_max = 300, .p_dis_max = 300, .deg_cost = 0}};
  const DispatchResult result = solve_dispatch(problem, {.time_limit = 2, .gap = 0});
  const auto& [pc, pd, soc] = result.schedule.storages[0];
  for (std::size_t t = 0; t < pc.size(); ++t) EXPECT_LT(std::min(pc[t], pd[t]), 1e-5);
  EXPECT_LT(value(result.kpi, "énergie non distribuée (kWh)"), 1000);
}

}  // namespace
