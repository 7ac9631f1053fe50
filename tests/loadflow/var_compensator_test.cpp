#include "loadflow/var_compensator.h"

#include "circuit/equipment.h"
#include "grid.h"

namespace compensation {
namespace {

Dipole& device(Grid& grid, const char* kind, double qmax) {
  Dipole& dipole = kinds::PVbus(grid, {}, kind);
  dipole.equipment = equipment::type_named(dipole, kind);
  dipole.extra["statQmax"] = qmax;
  return dipole;
}

// On its droop line within its limits, or at a limit while the line asks for still more.
void expect_regulated(const Dipole& dipole) {
  const VarCompensator data(const_cast<Dipole&>(dipole));
  const double v = dipole.solved->V / dipole.network.Ubase;
  const double q = dipole.solved->Qgen;
  const double above = v - (data.vref - data.droop() * q);
  const double limit = tag(dipole, "var-limit");
  const ReactiveRange range = data.limits(v);
  if (limit > 0) {
    EXPECT_NEAR(q, range.Qmax, 1e-6);
    EXPECT_LT(above, 1e-6);
  } else if (limit < 0) {
    EXPECT_NEAR(q, range.Qmin, 1e-6);
    EXPECT_GT(above, -1e-6);
  } else {
    EXPECT_NEAR(above, 0, 1e-6);
    EXPECT_LT(q, range.Qmax + 1e-6);
    EXPECT_GT(q, range.Qmin - 1e-6);
  }
  EXPECT_EQ(tag(dipole, "q-comp"), q);
}

// One device behind a reactance x at a source of voltage E supplies q = v (v - E) / x.
TEST(VarCompensator, StandsOnItsDroopLineOrAtALimit) {
  struct Case {
    const char* kind;
    double E, x, qmax, slope;
    int limit;
  };
  const Case cases[] = {
      {"statcom", 0.99, 0.1, 30, 0.03, 0},   {"statcom", 1.01, 0.1, 30, 0.03, 0},
      {"statcom", 0.985, 1e-3, 30, 0.03, 0},  // a bus of 100 GVA: the line is 100 times flatter
      {"svc", 1.02, 1e-4, 50, 0.05, 0},      {"statcom", 0.9, 1e-3, 30, 0.03, 1},
      {"svc", 0.9, 0.1, 20, 0.03, 1},        {"svc", 1.1, 0.1, 20, 0.03, -1},
      {"statcom", 1.1, 0.2, 20, 0.03, -1},   {"statcom", 0.99, 0.1, 30, 0, 0},
      {"svc", 0.9, 0.1, 20, 0, 1},           {"statcom", 0.97, 0.01, 30, 0.03, 0},
      {"statcom", 0.97, 0.01, INF, 0.03, 0},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << c.kind << " E " << c.E << " x " << c.x);
    Grid grid;
    grid.on(1, kinds::SlackBus(grid, {.V = 10 * c.E}));
    grid.line(1, 2, {0, c.x});
    Dipole& d = grid.on(2, device(grid, c.kind, c.qmax));
    d.extra["statSlope"] = c.slope;
    grid.regulate();
    const double v = d.solved->V / 10;
    EXPECT_NEAR(d.solved->Qgen, 100 * v * (v - c.E) / c.x, 1e-4);
    EXPECT_EQ(tag(d, "var-limit"), c.limit);
    expect_regulated(d);
    EXPECT_EQ(grid.warnings.size(), c.limit == 0 ? 0 : 1);
  }
}

// Neighbours feel each other's output much more than the grid does.
TEST(VarCompensator, NeighboursSettleTogether) {
  for (const double load : {-60.0, 20.0, 60.0, 150.0}) {
    Grid grid;
    grid.on(1, kinds::SlackBus(grid, {.V = 10}));
    grid.line(1, 2, {0.01, 0.1});
    std::vector<Dipole*> devices;
    for (int point = 2; point <= 7; ++point) {
      Dipole& d = grid.on(point, device(grid, point % 2 ? "svc" : "statcom", 5.0 * point));
      d.extra["statVref"] = 0.99 + 0.004 * point;
      devices.push_back(&d);
      grid.line(point, point + 1, {0.001, 0.004});
    }
    grid.on(8, kinds::PQbus(grid, {.Pload = 30, .Qload = load}));
    grid.regulate();
    EXPECT_TRUE(*grid.converged);
    for (const Dipole* d : devices) expect_regulated(*d);
  }
}

// Each stands on its own line, whichever is drawn first, also where a generator or the slack holds
// the voltage of the bus.
TEST(VarCompensator, SharesItsBusWithOthers) {
  for (const double E : {0.93, 0.995, 1.04}) {
    for (const char* holder : {"", "PVbus", "SlackBus"}) {
      for (const bool first : {false, true}) {
        SCOPED_TRACE(testing::Message() << E << ' ' << holder << first);
        Grid grid;
        const int point = std::string_view(holder) == "SlackBus" ? 1 : 2;
        if (first) grid.on(1, kinds::SlackBus(grid, {.V = 10 * E}));
        Dipole& small = grid.on(point, device(grid, "statcom", 20));
        Dipole& large = grid.on(point, device(grid, "svc", 40));
        if (!first) grid.on(1, kinds::SlackBus(grid, {.V = 10 * E}));
        grid.line(1, 2, {0, 0.1});
        Dipole* generator = nullptr;
        if (std::string_view(holder) == "PVbus") {
          generator = &grid.on(2, kinds::PVbus(grid, {.V = 10.2}));
        }
        grid.regulate();
        ASSERT_TRUE(*grid.converged);
        expect_regulated(small);
        expect_regulated(large);
        if (generator) {
          EXPECT_EQ(generator->solved->V, 10.2);
        }
      }
    }
  }
}

// The generator holds 1 per unit, which the devices want higher and lower.
TEST(VarCompensator, BehindASwitchBesideAGenerator) {
  for (const double vref : {0.97, 1.03}) {
    Grid grid;
    grid.on(1, kinds::SlackBus(grid, {.V = 10.1}));
    grid.line(1, 2, {0.01, 0.1});
    grid.on(2, kinds::PVbus(grid, {.V = 10}));
    grid.line(2, 3, 1e-4).setType("Switch");
    Dipole& statcom = grid.on(3, device(grid, "statcom", 20));
    statcom.extra["statSlope"] = 0;
    statcom.extra["statVref"] = vref;
    grid.regulate();
    ASSERT_TRUE(grid.converged.value()) << vref;
    EXPECT_NEAR(statcom.solved->Qgen, vref > 1 ? 20 : -20, 0.01);
  }
}

// At the ends of a short cable that could carry many times what either gives, the stronger one has
// its way. The other must not take the voltage down.
TEST(VarCompensator, NeighboursWithoutSlopeThatWantOtherVoltages) {
  struct Case {
    double x, Pload, qmax, qmax_behind, v;
  };
  const Case cases[] = {
      {0.2, 50, 20, 50, 1.02}, {0.2, 50, 50, 20, 1}, {0.5, 20, 20, 5, 1}, {0.5, 50, 50, 5, 1}};
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << c.x << ", " << c.qmax << " and " << c.qmax_behind);
    Grid grid;
    grid.on(1, kinds::SlackBus(grid, {.V = 10}));
    grid.line(1, 2, {0, c.x});
    grid.on(2, kinds::PQbus(grid, {.Pload = c.Pload}));
    Dipole& near = grid.on(2, device(grid, "statcom", c.qmax));
    grid.line(2, 3, {0, 1e-4});
    Dipole& behind = grid.on(3, device(grid, "statcom", c.qmax_behind));
    behind.extra["statVref"] = 1.02;
    near.extra["statSlope"] = behind.extra["statSlope"] = 0;
    grid.regulate();
    ASSERT_TRUE(grid.converged.value()) << grid.errorMessage;
    EXPECT_NEAR(near.solved->V, 10 * c.v, 1e-2);
    expect_regulated(near);
    expect_regulated(behind);
  }
}

// It can only absorb, so its slope refers to that.
TEST(VarCompensator, WithoutACapacitiveRating) {
  Grid grid;
  grid.on(1, kinds::SlackBus(grid, {.V = 10.5}));
  grid.line(1, 2, {0, 0.1});
  Dipole& d = grid.on(2, device(grid, "svc", 0));
  d.extra["statQmin"] = 50;
  grid.regulate();
  // v = 1 + 0.03 / 0.5 q and q = v (1.05 - v) / 0.1, the absorbed power
  EXPECT_NEAR(d.solved->Qgen, -100 * (d.solved->V / 10 - 1) * 0.5 / 0.03, 1e-4);
  EXPECT_LT(d.solved->Qgen, -20);
  expect_regulated(d);
}

TEST(VarCompensator, AFailedLoadFlowLeavesNoOutput) {
  Grid grid;
  grid.on(1, kinds::SlackBus(grid, {.V = 10}));
  grid.line(1, 2, {0, 1});
  grid.line(2, 3, {0, 1});
  Dipole& d = grid.on(2, device(grid, "statcom", 1));
  grid.on(3, kinds::PQbus(grid, {.Pload = 1000}));
  grid.regulate();
  EXPECT_FALSE(*grid.converged);
  EXPECT_TRUE(d.out_tags.contains("q-comp"));
  EXPECT_TRUE(grid.warnings.empty());
}

TEST(VarCompensator, Data) {
  Grid grid;
  Dipole& d = device(grid, "svc", 100);
  d.name = "";
  d.Id = 7;
  d.extra["statQmin"] = -150;
  const VarCompensator svc(d);
  EXPECT_EQ(svc.name, "SVC7");
  EXPECT_DOUBLE_EQ(svc.limits(0.9).Qmax, 81);
  EXPECT_DOUBLE_EQ(svc.limits(0.9).Qmin, -121.5);
  EXPECT_DOUBLE_EQ(svc.droop() * 50, 0.015);  // the capacitive rating scales both sides

  Dipole& slack = grid.on(1, kinds::SlackBus(grid, {.V = 10}));
  slack.equipment = Equipment::statcom;
  slack.Id = 3;
  grid.regulate();
  EXPECT_EQ(grid.warnings,
            std::vector<std::string>{
                "SVC3 : un STATCOM ou un SVC ne peut pas être le bus balancier (ignoré)"});
  EXPECT_TRUE(slack.out_tags.empty());
}

}  // namespace
}  // namespace compensation
