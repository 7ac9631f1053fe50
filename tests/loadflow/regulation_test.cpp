#include "loadflow/regulation.h"

#include "grid.h"

namespace {

// A generator at its limit behind a tap changer with several taps to go. After each move it must
// still aim at what the request asks of it, and only the last state is worth a warning.
TEST(Regulation, OnlyTheLastLoadFlowCounts) {
  Grid grid;
  grid.on(1, kinds::SlackBus(grid, {.V = 10}));
  Dipole& transformer = grid.line(1, 2, {0, 0.05});
  transformer.extra = {{"tapMode", "auto"}};
  Dipole& load = grid.on(2, kinds::PQbus(grid, {.Qload = 80}));
  grid.line(2, 3, {0, 0.1});
  Dipole& g = grid.on(3, kinds::PVbus(grid, {.V = 10.4}, "G"));
  g.extra = {{"qlimMode", "fixed"}, {"Qmax", 5}};
  grid.regulate();
  EXPECT_LE(*transformer.out_tags.at("tap-pos").number(), -3);
  EXPECT_NEAR(load.solved->V, 10, 0.1);
  EXPECT_NEAR(g.solved->Qgen, 5, 1e-6);
  ASSERT_EQ(grid.warnings.size(), 1);
  EXPECT_TRUE(grid.warnings[0].starts_with("G : réactif en butée haute (5.000 Mvar) : tension "));
  EXPECT_TRUE(grid.warnings[0].ends_with(" pu au lieu de 1.040 pu"));
}

// What the request gives stays apart from the results, so that the same load flow gives the same
// answer again.
TEST(Regulation, TheSameAgain) {
  Grid grid;
  grid.on(1, kinds::SlackBus(grid, {.V = 10}));
  grid.line(1, 2, {0, 0.05}).extra = {{"tapMode", "auto"}, {"tapVset", 1.02}};
  grid.line(2, 3, {0, 0.1});
  const auto add = [&grid](Dipole& dipole, OrderedMap<std::string, Value> data) -> Dipole& {
    dipole.extra = std::move(data);
    return grid.on(3, dipole);
  };
  add(kinds::PVbus(grid), {{"derType", "statcom"}, {"statQmax", 2}});
  Dipole& g = add(kinds::PVbus(grid, {.V = 10.2}), {{"qlimMode", "fixed"}, {"Qmax", 30}});
  add(kinds::PQbus(grid), {{"derType", "motor"}, {"imSn", 20}});
  add(kinds::PQbus(grid), {{"derType", "capbank"},
                           {"capSteps", 4},
                           {"capQstep", 5},
                           {"capMode", "auto"},
                           {"capVset", 1.03}});
  grid.regulate();
  std::vector<BusValues> first;
  for (const Dipole* dipole : grid.networkComponents) first.push_back(dipole->busValues());
  EXPECT_EQ(g.V, 10.2);
  EXPECT_EQ(g.Qgen, 0);
  grid.regulate();
  for (const Dipole* dipole : grid.networkComponents) {
    for (const auto& [name, member] : BusValues::names) {
      EXPECT_EQ(dipole->busValues().*member, first[dipole->number].*member) << name;
    }
  }
}

// With both terminals on the neutral nothing regulates anything.
TEST(Regulation, EquipmentWithoutANode) {
  const std::pair<const char*, OrderedMap<std::string, Value>> equipment[] = {
      {"PQbus", {{"derType", "motor"}, {"imSn", 1}}},
      {"PQbus", {{"derType", "capbank"}, {"capMode", "auto"}}},
      {"PVbus", {{"derType", "svc"}}},
      {"PVbus", {{"qlimMode", "fixed"}, {"Qmax", 1}}},
      {"PVbus", {{"derType", "dfig"}, {"dfSn", 1}}},
      {"Impedance", {{"tapMode", "auto"}}},
  };
  for (const auto& [type, data] : equipment) {
    SCOPED_TRACE(type + data.begin()->first);
    Grid grid;
    Dipole& slack = grid.on(1, kinds::SlackBus(grid, {.V = 10}));
    grid.networkNeutralPortId = slack.portOut.Id = 2;
    Dipole& dipole = grid.on(0, grid.add(type));
    dipole.R = INF;
    dipole.extra = data;
    grid.regulate();
    EXPECT_TRUE(*grid.converged);
  }
}

}  // namespace
