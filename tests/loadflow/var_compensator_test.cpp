#include "loadflow/var_compensator.h"

#include "grid.h"
#include "loadflow/compensation.h"
#include "loadflow/newton_raphson.h"

namespace compensation {
namespace {

Dipole& device(Grid& grid, const char* kind, double qmax) {
  Dipole& dipole = kinds::PVbus(grid, {}, kind);
  dipole.extra["derType"] = kind;
  dipole.extra["statQmax"] = qmax;
  return dipole;
}

double tag(const Dipole& dipole, std::string_view name) {
  return *dipole.out_tags.at(name).number();
}

void regulate(Grid& grid, const LoadFlow& solver) {
  normalize(grid);
  grid.run([&solver](Network& network) {
    VarRegulation devices(network);
    solve_load_flow(network, devices, solver);
  });
}

// On its droop line within its limits, or at a limit while the line asks for still more.
void expect_regulated(const Dipole& dipole) {
  const VarCompensator data(const_cast<Dipole&>(dipole), *var_kind(dipole));
  const double v = dipole.V / dipole.network.Ubase;
  const double q = dipole.Qgen;
  const double above = v - data.droop_voltage(q);
  const double limit = tag(dipole, "var-limit");
  if (limit > 0) {
    EXPECT_NEAR(q, data.qcap(v), 1e-6);
    EXPECT_LT(above, 1e-6);
  } else if (limit < 0) {
    EXPECT_NEAR(q, -data.qabs(v), 1e-6);
    EXPECT_GT(above, -1e-6);
  } else {
    EXPECT_NEAR(above, 0, 1e-6);
    EXPECT_LT(q, data.qcap(v) + 1e-6);
    EXPECT_GT(q, -data.qabs(v) - 1e-6);
  }
  EXPECT_EQ(tag(dipole, "q-comp"), q);
  EXPECT_EQ(dipole.type(), "PVbus");
}

struct Counted {
  int runs = 0;
  LoadFlow solver = newton_raphson::solver(1e-9);
  LoadFlow load_flow = [this](Network& network) {
    ++runs;
    solver(network);
  };
};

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
    Counted counted;
    regulate(grid, counted.load_flow);
    const double v = d.V / 10;
    EXPECT_NEAR(d.Qgen, 100 * v * (v - c.E) / c.x, 1e-4);
    EXPECT_EQ(tag(d, "var-limit"), c.limit);
    expect_regulated(d);
    EXPECT_LE(counted.runs, 8);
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
    Counted counted;
    regulate(grid, counted.load_flow);
    EXPECT_TRUE(*grid.converged);
    EXPECT_LE(counted.runs, 25);
    for (const Dipole* d : devices) expect_regulated(*d);
    for (const std::string& warning : grid.warnings) {
      EXPECT_EQ(warning.find("non stabilisée"), std::string::npos);
    }
  }
}

// The first device drawn holds the voltage; the second helps once the first is at its limit.
TEST(VarCompensator, TwoOnOneBusTakeTurns) {
  for (const auto& [E, second_output] : {std::pair{0.995, false}, {0.93, true}}) {
    Grid grid;
    grid.on(1, kinds::SlackBus(grid, {.V = 10 * E}));
    grid.line(1, 2, {0, 0.1});
    Dipole& first = grid.on(2, device(grid, "statcom", 20));
    Dipole& second = grid.on(2, device(grid, "statcom", 40));
    regulate(grid, newton_raphson::solver(1e-9));
    EXPECT_EQ(tag(first, "var-limit"), second_output ? 1 : 0);
    EXPECT_EQ(second.Qgen > 0, second_output);
    const double v = first.V / 10;
    EXPECT_NEAR(first.Qgen + second.Qgen, 100 * v * (v - E) / 0.1, 1e-4);
    if (second_output) expect_regulated(second);
  }
}

TEST(VarCompensator, AFailedLoadFlowLeavesNoOutput) {
  Grid grid;
  grid.on(1, kinds::SlackBus(grid, {.V = 10}));
  grid.line(1, 2, {0, 1});
  grid.line(2, 3, {0, 1});
  Dipole& d = grid.on(2, device(grid, "statcom", 1));
  grid.on(3, kinds::PQbus(grid, {.Pload = 1000}));
  Counted counted;
  regulate(grid, counted.load_flow);
  EXPECT_EQ(counted.runs, 1);
  EXPECT_FALSE(*grid.converged);
  EXPECT_EQ(tag(d, "q-comp"), 0);
  EXPECT_EQ(d.type(), "PVbus");
  EXPECT_TRUE(grid.warnings.empty());
}

TEST(VarCompensator, Data) {
  Grid grid;
  Dipole& d = device(grid, " SVC ", 100);
  d.name = "";
  d.Id = 7;
  d.extra["statQmin"] = -50;
  const VarCompensator svc(d, *var_kind(d));
  EXPECT_EQ(svc.kind, VarKind::svc);
  EXPECT_EQ(svc.name, "SVC7");
  EXPECT_DOUBLE_EQ(svc.qcap(0.9), 81);
  EXPECT_DOUBLE_EQ(svc.qabs(0.9), 40.5);
  EXPECT_DOUBLE_EQ(svc.droop_voltage(-50), 1.015);  // the capacitive rating scales both sides
  d.setType("PQbus");
  EXPECT_FALSE(var_kind(d));

  Dipole& slack = grid.on(1, kinds::SlackBus(grid, {.V = 10}));
  slack.extra["derType"] = "statcom";
  slack.Id = 3;
  regulate(grid, newton_raphson::solver(1e-6));
  EXPECT_EQ(grid.warnings,
            std::vector<std::string>{
                "SVC3 : un STATCOM ou un SVC ne peut pas être le bus balancier (ignoré)"});
  EXPECT_TRUE(slack.out_tags.empty());
}

}  // namespace
}  // namespace compensation
