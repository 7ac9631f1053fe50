#include "plans.h"

namespace {

using namespace der::dispatch;

// The second hour is asked to stay 10 kW below 50; curtailing is the only way.
TEST(DemandResponse, DeliversWhatPaysAndOwesTheRest) {
  struct Case {
    double curtail_cost, delivered, cost;
  };
  const Case cases[] = {
      {100, 10, 100 * 20 - 10 * 20 + 10 * 100 - 10 * 60},
      {300, 0, 100 * 20 + 10 * 90},
  };
  for (const Case& c : cases) {
    DispatchProblem problem = site({50, 50}, {20});
    problem.demand.curtail_max_frac = 1;
    problem.demand.curtail_cost = c.curtail_cost;
    problem.dr_baseline = {50};
    problem.dr_request = {-5, 10};  // nothing is asked of the first hour
    problem.dr_incentive = 60;
    problem.dr_penalty = 90;
    const DispatchResult result = solve_dispatch(problem);
    EXPECT_NEAR(result.cost, c.cost, 1e-5);
    EXPECT_NEAR(value(result.kpi, "coût moyen (F/kWh)"), c.cost / (100 - c.delivered), 1e-6);
    EXPECT_NEAR(value(result.kpi, "effacement demandé (kWh)"), 10, 1e-9);
    EXPECT_NEAR(value(result.kpi, "effacement réalisé (kWh)"), c.delivered, 1e-6);
    EXPECT_NEAR(value(result.breakdown, "pénalités de non-réalisation"), (10 - c.delivered) * 90,
                1e-5);
    EXPECT_NEAR(value(result.breakdown, "rémunération de l'effacement"), -c.delivered * 60, 1e-5);
  }
}

// A set can keep the site at 20 kW in the first hour; nothing helps in the second.
TEST(ExchangeProgramme, IsKeptWhereThatIsCheaper) {
  DispatchProblem problem = site({50, 10}, {20});
  problem.gensets = {{.name = "DG", .p_rated = 30, .f0 = 0, .om_per_hour = 0, .start_cost = 0}};
  problem.vpp_target = {20};
  const DispatchResult result = solve_dispatch(problem);
  expect_near(result.series.at("vpp_dev_minus"), {0, 10});
  EXPECT_NEAR(value(result.breakdown, "pénalités d'écart"), 5000, 1e-5);
  EXPECT_EQ(value(result.kpi, "respect du programme (%)"), 50);
  EXPECT_NEAR(result.cost, 30 * 20 + 30 * 0.246 * 800 + 5000, 1e-5);

  problem.grid.reset();  // an island exchanges nothing
  EXPECT_FALSE(solve_dispatch(problem).series.contains("vpp_dev_minus"));
}

TEST(ReserveMarket, SellsWhatUnitsCouldGive) {
  DispatchProblem problem = site({50}, {20});
  problem.dt_h = 0.5;
  problem.reserve_price = 30;
  problem.demand.curtail_max_frac = 0.1;
  problem.gensets = {{.name = "DG", .p_rated = 100}};  // too dear to run for it
  problem.storages = {
      {.name = "B", .e_kwh = 100, .p_ch_max = 100, .p_dis_max = 200, .eta_dis = 0.5, .soc0 = 0.5}};
  const DispatchResult result = solve_dispatch(problem);
  // 40 kWh above the least give 40 kW for half an hour, and 5 kW of load can still give way.
  expect_near(result.series.at("reserve_offer"), {45});
  EXPECT_NEAR(value(result.breakdown, "vente de réserve"), -45 * 0.5 * 30, 1e-6);
  EXPECT_NEAR(value(result.kpi, "réserve vendue (kWh·h)"), 22.5, 1e-6);
}

}  // namespace
