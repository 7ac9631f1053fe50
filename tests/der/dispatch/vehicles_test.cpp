#include "plans.h"

namespace {

using namespace der::dispatch;

// 10 kWh of 20 are missing when the vehicle comes in the last hour, and it leaves at 2.
EVFleet late_vehicle(const std::string& mode) {
  return {.name = "VE",
          .n = 1,
          .e_kwh = 20,
          .p_kw = 10,
          .arrival_h = 23,
          .departure_h = 2,
          .soc_arr = 0.5,
          .soc_dep = 1,
          .mode = mode,
          .eta = 1};
}

TEST(Vehicles, ChargeWhereItIsCheapest) {
  Series price(24, 50);
  price[1] = 20;
  price[12] = 0;  // not plugged in
  DispatchProblem problem = site(Series(24), price);
  problem.ev_fleets = {late_vehicle("v1g")};
  DispatchResult result = solve_dispatch(problem);
  EXPECT_NEAR(result.cost, 200, 1e-6);
  EXPECT_NEAR(result.series.at("evc_VE")[1], 10, 1e-6);
  EXPECT_NEAR(value(result.kpi, "coût moyen de recharge VE (F/kWh)"), 20, 1e-6);
  EXPECT_FALSE(result.kpi.contains("énergie V2G VE (kWh)"));

  problem.ev_fleets = {late_vehicle("uncontrolled")};  // as soon as they come
  result = solve_dispatch(problem);
  EXPECT_NEAR(result.cost, 500, 1e-6);
  EXPECT_EQ(result.series.at("load")[23], 10);
  EXPECT_EQ(result.series.at("evc_VE")[23], 10);
  EXPECT_EQ(result.series.at("evd_VE"), Series(24));
  EXPECT_EQ(result.schedule.load[23], 10);

  // A dear hour is worth the wear, and the battery is full again at departure.
  price[0] = 200;
  problem.grid->price_import = price;
  problem.demand.load[0] = 4;
  problem.ev_fleets = {late_vehicle("v2g")};
  result = solve_dispatch(problem);
  EXPECT_NEAR(result.series.at("evd_VE")[0], 4, 1e-6);
  EXPECT_NEAR(result.cost, 4 * 50 + 4 * 40 + 10 * 20, 1e-6);
  EXPECT_NEAR(value(result.breakdown, "usure V2G VE"), 160, 1e-6);
}

// Of 10 kWh on arrival 4 stay, however much a dear hour could use.
TEST(Vehicles, KeepWhatTheyNeedAtLeast) {
  Series price(24, 50);
  price[23] = 1000;
  DispatchProblem problem = site(Series(24, 10), price);
  problem.ev_fleets = {late_vehicle("v2g")};
  EXPECT_NEAR(solve_dispatch(problem).series.at("evd_VE")[23], 6, 1e-6);
}

// Full vehicles have nothing to stop charging: whatever they draw they must give at once.
TEST(Vehicles, ShareOneChargingPointForBothDirections) {
  DispatchProblem problem = site({0}, {1});
  problem.reserve_price = 1000;
  problem.ev_fleets = {{.name = "VE",
                        .n = 1,
                        .p_kw = 10,
                        .arrival_h = 0,
                        .departure_h = 0,
                        .soc_arr = 1,
                        .soc_dep = 1,
                        .mode = "v2g",
                        .eta = 1}};
  const Schedule s = solve_dispatch(problem).schedule;
  EXPECT_NEAR(s.ev_fleets[0].evc[0] + s.ev_fleets[0].evd[0], 10, 1e-6);
  EXPECT_NEAR(s.reserve_offer[0], 5, 1e-6);
}

}  // namespace
