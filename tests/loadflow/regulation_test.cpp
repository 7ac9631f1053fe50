#include "loadflow/regulation.h"

#include "grid.h"
#include "loadflow/newton_raphson.h"

namespace {

// A generator at its limit behind a tap changer with several taps to go. After each move it must
// still aim at what the request asks of it, and only the last state is worth a warning, beside what
// was said before the load flow.
TEST(Regulation, OnlyTheLastLoadFlowCounts) {
  Grid grid;
  grid.on(1, kinds::SlackBus(grid, {.V = 10}));
  Dipole& transformer = grid.line(1, 2, {0, 0.05});
  transformer.extra = {{"tapMode", "auto"}};
  Dipole& load = grid.on(2, kinds::PQbus(grid, {.Qload = 80}));
  grid.line(2, 3, {0, 0.1});
  Dipole& g = grid.on(3, kinds::PVbus(grid, {.V = 10.4}, "G"));
  g.extra = {{"qlimMode", "fixed"}, {"Qmax", 5}};
  regulation::normalize(grid, true);
  grid.warnings = {"préparation"};
  grid.run(
      [](Network& network) { regulation::solve_load_flow(network, newton_raphson::solver(1e-9)); });
  EXPECT_LE(*transformer.out_tags.at("tap-pos").number(), -3);
  EXPECT_NEAR(load.V, 10, 0.1);
  EXPECT_NEAR(g.Qgen, 5, 1e-6);
  ASSERT_EQ(grid.warnings.size(), 2);
  EXPECT_EQ(grid.warnings[0], "préparation");
  EXPECT_TRUE(grid.warnings[1].starts_with("G : réactif en butée haute (5.000 Mvar) : tension "));
  EXPECT_TRUE(grid.warnings[1].ends_with(" pu au lieu de 1.040 pu"));
}

}  // namespace
