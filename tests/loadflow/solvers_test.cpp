#include <gtest/gtest.h>

#include <numbers>

#include "grid.h"
#include "loadflow/fast_decoupled.h"
#include "loadflow/gauss_seidel.h"
#include "loadflow/newton_raphson.h"

namespace {

constexpr double degree = std::numbers::pi / 180;

struct Method {
  const char* name;
  LoadFlow (*solver)(double precision, std::optional<int> maxIter);
  int cap;
  const char* not_converged;
  const char* singular;  ///< null for the method that solves no equations
};
const Method methods[] = {
    {"Newton-Raphson", newton_raphson::solver, 50,
     "Newton-Raphson : pas de convergence en 50 itérations",
     "jacobien singulier : réseau mal conditionné"},
    {"fast decoupled", fast_decoupled::solver, 100,
     "découplé rapide : pas de convergence en 100 itérations", "matrice B' ou B'' singulière"},
    {"Gauss-Seidel",
     [](double precision, std::optional<int> maxIter) {
       return gauss_seidel::solver(precision, maxIter);
     },
     500, "Gauss-Seidel : pas de convergence en 500 itérations", nullptr},
};

void expect_voltage(const Dipole& bus, double V, double degrees, double tolerance) {
  EXPECT_NEAR(bus.V, 10 * V, 10 * tolerance) << bus.text();
  EXPECT_NEAR(bus.phase / degree, degrees, 100 * tolerance) << bus.text();
}

// H. Saadat, Power System Analysis, examples 6.7 and 6.10: the same lines with two loads, and with
// a load and a generator.
TEST(Solvers, SaadatThreeBuses) {
  for (const Method& method : methods) {
    SCOPED_TRACE(method.name);
    for (const bool generator : {false, true}) {
      Grid grid;
      Dipole& slack = grid.on(1, kinds::SlackBus(grid, {.V = 10.5}));
      Dipole& two = grid.on(2, generator ? kinds::PQbus(grid, {.Pload = 400, .Qload = 250})
                                         : kinds::PQbus(grid, {.Pload = 256.6, .Qload = 110.2}));
      Dipole& three = grid.on(3, generator ? kinds::PVbus(grid, {.V = 10.4, .Pgen = 200})
                                           : kinds::PQbus(grid, {.Pload = 138.6, .Qload = 45.2}));
      grid.line(1, 2, 1.0 / Complex(10, -20));
      grid.line(1, 3, 1.0 / Complex(10, -30));
      grid.line(2, 3, 1.0 / Complex(16, -32));
      grid.run(method.solver(1e-6, method.cap));
      ASSERT_EQ(grid.errorMessage, "");
      EXPECT_TRUE(grid.converged.value());
      if (generator) {
        expect_voltage(two, 0.97168, -2.696, 1e-5);
        expect_voltage(three, 1.04, -0.498, 1e-5);
        EXPECT_NEAR(slack.Pgen, 218.42, 0.01);
        EXPECT_NEAR(slack.Qgen, 140.85, 0.01);
        EXPECT_NEAR(three.Qgen, 146.17, 0.01);
      } else {
        EXPECT_LT(std::abs(two.U - Complex(9800, -600)), 0.1);
        EXPECT_LT(std::abs(three.U - Complex(10000, -500)), 0.1);
        EXPECT_NEAR(slack.Pgen, 409.5, 0.01);
        EXPECT_NEAR(slack.Qgen, 189.0, 0.01);
      }
    }
  }
}

/// The IEEE 14-bus test system (Power Systems Test Case Archive, University of Washington). Its bus
/// 7 is a junction without an element.
struct Ieee14 : Grid {
  std::vector<Dipole*> buses;
  Dipole* transformer;

  Ieee14() {
    buses = {
        &kinds::SlackBus(*this, {.V = 10.6}),
        &kinds::PVbus(*this, {.V = 10.45, .Pgen = 40, .Pload = 21.7, .Qload = 12.7}),
        &kinds::PVbus(*this, {.V = 10.1, .Pload = 94.2, .Qload = 19.0}),
        &kinds::PQbus(*this, {.Pload = 47.8, .Qload = -3.9}),
        &kinds::PQbus(*this, {.Pload = 7.6, .Qload = 1.6}),
        &kinds::PVbus(*this, {.V = 10.7, .Pload = 11.2, .Qload = 7.5}),
        nullptr,
        &kinds::PVbus(*this, {.V = 10.9}),
        &kinds::PQbus(*this, {.Pload = 29.5, .Qload = 16.6}),
        &kinds::PQbus(*this, {.Pload = 9.0, .Qload = 5.8}),
        &kinds::PQbus(*this, {.Pload = 3.5, .Qload = 1.8}),
        &kinds::PQbus(*this, {.Pload = 6.1, .Qload = 1.6}),
        &kinds::PQbus(*this, {.Pload = 13.5, .Qload = 5.8}),
        &kinds::PQbus(*this, {.Pload = 14.9, .Qload = 5.0}),
    };
    for (int k = 0; k < 14; ++k) {
      if (buses[k]) on(k + 1, *buses[k]);
    }
    on(9, kinds::Admittance(*this, Complex(0, 0.19)));
    line(1, 2, {0.01938, 0.05917}, 0.0528);
    line(1, 5, {0.05403, 0.22304}, 0.0492);
    line(2, 3, {0.04699, 0.19797}, 0.0438);
    line(2, 4, {0.05811, 0.17632}, 0.0340);
    line(2, 5, {0.05695, 0.17388}, 0.0346);
    line(3, 4, {0.06701, 0.17103}, 0.0128);
    line(4, 5, {0.01335, 0.04211});
    line(4, 7, {0, 0.20912}, 0, 0.978);
    transformer = &line(4, 9, {0, 0.55618}, 0, 0.969);
    line(5, 6, {0, 0.25202}, 0, 0.932);
    line(6, 11, {0.09498, 0.19890});
    line(6, 12, {0.12291, 0.25581});
    line(6, 13, {0.06615, 0.13027});
    line(7, 8, {0, 0.17615});
    line(7, 9, {0, 0.11001});
    line(9, 10, {0.03181, 0.08450});
    line(9, 14, {0.12711, 0.27038});
    line(10, 11, {0.08205, 0.19207});
    line(12, 13, {0.22092, 0.19988});
    line(13, 14, {0.17093, 0.34802});
  }
};

TEST(Solvers, Ieee14Buses) {
  const std::pair<double, double> published[] = {
      {1.060, 0},      {1.045, -4.98},  {1.010, -12.72}, {1.019, -10.33}, {1.020, -8.78},
      {1.070, -14.22}, {0, 0},          {1.090, -13.36}, {1.056, -14.94}, {1.051, -15.10},
      {1.057, -14.79}, {1.055, -15.07}, {1.050, -15.16}, {1.036, -16.04}};
  for (const Method& method : methods) {
    SCOPED_TRACE(method.name);
    Ieee14 grid;
    grid.run(method.solver(1e-6, method.cap));
    ASSERT_EQ(grid.errorMessage, "");
    for (int k = 0; k < 14; ++k) {
      if (grid.buses[k])
        expect_voltage(*grid.buses[k], published[k].first, published[k].second, 1.5e-3);
    }
    EXPECT_NEAR(grid.buses[0]->Pgen, 232.4, 0.05);
  }
}

// A solver keeps the ordering and factors of its network; equipment that a regulation loop changes
// between two runs must count all the same.
TEST(Solvers, FurtherRunsSeeWhatChanged) {
  for (const Method& method : methods) {
    SCOPED_TRACE(method.name);
    const auto change = [](Ieee14& grid, int run) {
      if (run >= 1) grid.transformer->extra["tapRatio"] = 1.02;
      if (run >= 2) grid.busShunts[grid.buses[13]] = Complex(0, 0.1);
      if (run >= 3) grid.buses[2]->setType("PQbus");
      if (run >= 3) grid.buses[2]->Qgen = 30;
      if (run >= 4) grid.buses[3]->Pload = 20;
      if (run >= 5) grid.buses[2]->setType("PVbus");
      if (run >= 5) grid.buses[2]->V = 10.2;
    };
    Ieee14 regulated;
    const LoadFlow solver = method.solver(1e-9, {});
    regulated.run(solver);
    double last = 0;
    for (int run = 1; run <= 5; ++run) {
      change(regulated, run);
      solver(regulated);
      Ieee14 fresh;
      change(fresh, run);
      fresh.run(newton_raphson::solver(1e-9));
      for (int k = 0; k < 14; ++k) {
        if (!fresh.buses[k]) continue;
        EXPECT_LT(std::abs(regulated.buses[k]->U - fresh.buses[k]->U), 1e-3);
      }
      EXPECT_NE(regulated.buses[0]->Qgen, last);
      last = regulated.buses[0]->Qgen;
    }
  }
}

// What the generators give beyond the loads heats the lines.
TEST(Solvers, PowersBalance) {
  Ieee14 grid;
  grid.run(newton_raphson::solver(1e-10));
  double surplus = 0, losses = 0;
  for (const Dipole* dipole : grid.networkComponents) {
    surplus += dipole->Pgen - dipole->Pload;
    if (dipole->kind() == Kind::Impedance) losses += 3 * dipole->R * std::norm(dipole->I) / 1e6;
  }
  EXPECT_GT(losses, 10);
  EXPECT_NEAR(surplus, losses, 1e-6);
}

/// Slack and load joined by a lossless line of 0.1 per unit.
struct TwoBuses : Grid {
  Dipole& slack = on(1, kinds::SlackBus(*this, {.V = 10}));
  Dipole& load = on(2, kinds::PQbus(*this, {.Pload = 200, .Qload = 100}));
  Dipole& link = line(1, 2, Complex(0, 0.1));
};

// The vector group of the transformer turns the angles behind it and changes nothing else.
TEST(Solvers, TransformersOfAnyVectorGroup) {
  for (const Method& method : methods) {
    TwoBuses plain;
    plain.run(method.solver(1e-8, method.cap));
    for (const double shift : {30, 60, 150, 180, 330}) {
      SCOPED_TRACE(std::string(method.name) + " " + std::to_string(shift));
      TwoBuses grid;
      grid.link.extra["phaseShift"] = shift;
      grid.run(method.solver(1e-8, method.cap));
      ASSERT_EQ(grid.errorMessage, "");
      const Complex turned = plain.load.U * std::polar(1.0, -shift * degree);
      EXPECT_LT(std::abs(grid.load.U - turned), 0.01);
    }
  }
}

// An unloaded bus at 0 V would take no power from the short circuit that it is.
TEST(Solvers, NoBusIsLeftAtZeroVolts) {
  TwoBuses grid;
  grid.load.Pload = grid.load.Qload = 0;
  grid.load.phase = 100 * degree;
  grid.run(newton_raphson::solver(1e-6));
  EXPECT_FALSE(grid.converged.value()) << grid.load.V;
  EXPECT_NE(grid.errorMessage, "");
}

// V^4 + (2 Q X - 1) V^2 + X^2 (P^2 + Q^2) = 0 and sin(angle) = -P X / V.
TEST(Solvers, VoltageDropOfALoad) {
  for (const Method& method : methods) {
    SCOPED_TRACE(method.name);
    TwoBuses grid;
    grid.run(method.solver(1e-10, method.cap));
    const double V = std::sqrt((0.8 + std::sqrt(0.64 - 4 * 0.05)) / 2);
    EXPECT_NEAR(grid.load.V, 10 * V, 1e-8);
    EXPECT_NEAR(grid.load.phase, -std::asin(0.2 / V), 1e-9);
    EXPECT_NEAR(grid.slack.Pgen, 200, 1e-7);
  }
}

TEST(Solvers, TheCapAllowsItsLastCorrection) {
  for (const Method& method : methods) {
    SCOPED_TRACE(method.name);
    TwoBuses grid;
    grid.run(method.solver(1e-6, {}));
    const int needed = grid.iterations;
    EXPECT_GT(needed, 2);
    for (const int cap : {needed, needed - 1}) {
      grid.load.phase = 0;
      method.solver(1e-6, cap)(grid);
      EXPECT_EQ(grid.converged, cap == needed);
      EXPECT_EQ(grid.iterations, cap);
      EXPECT_EQ(grid.errorMessage.empty(), cap == needed);
    }
  }
}

TEST(Solvers, NotConverged) {
  struct Case {
    const char* what;
    double Pload;
    const char* earlier_message;
  };
  for (const Case& c :
       {Case{"more than the line can carry", 600, ""}, Case{"not a number", std::nan(""), ""},
        Case{"a message that is already there", 600, "déjà là"}}) {
    for (const Method& method : methods) {
      SCOPED_TRACE(std::string(method.name) + ", " + c.what);
      TwoBuses grid;
      // The mismatch of this load is the last one.
      grid.load.Qload = c.Pload;
      grid.errorMessage = c.earlier_message;
      grid.run(method.solver(1e-6, method.cap));
      EXPECT_FALSE(grid.converged.value());
      EXPECT_EQ(grid.iterations, method.cap);
      EXPECT_EQ(grid.errorMessage, *c.earlier_message ? c.earlier_message : method.not_converged);
    }
  }
}

TEST(Solvers, SectionWithoutTheSlack) {
  for (const Method& method : methods) {
    for (const double Pload : {0.0, 1.0}) {
      SCOPED_TRACE(method.name);
      TwoBuses grid;
      Dipole& cut_off = grid.on(3, kinds::PQbus(grid, {.Pload = Pload}));
      grid.on(4, kinds::PQbus(grid));
      grid.line(3, 4, Complex(0.1, 0.1));
      grid.line(2, 3, Complex(INF, 0));  // an open switch
      grid.run(method.solver(1e-6, method.cap));
      EXPECT_FALSE(grid.converged.value());
      EXPECT_EQ(grid.errorMessage, method.singular ? method.singular : method.not_converged);
      EXPECT_EQ(grid.iterations, method.singular ? 1 : method.cap);
      if (method.singular) {
        EXPECT_EQ(cut_off.V, 10);
      }
    }
  }
}

TEST(Solvers, NothingToSolve) {
  for (const Method& method : methods) {
    Grid grid;
    Dipole& slack = grid.on(1, kinds::SlackBus(grid, {.V = 10}));
    grid.on(1, kinds::Admittance(grid, Complex(0.5, 0)));
    grid.run(method.solver(1e-6, method.cap));
    EXPECT_TRUE(grid.converged.value());
    EXPECT_EQ(grid.iterations, 0);
    EXPECT_NEAR(slack.Pgen, 50, 1e-9);
  }
}

// The ratio belongs to the terminal portIn, whichever way the transformer is drawn.
TEST(Solvers, UnloadedTransformer) {
  for (const bool from_slack : {true, false}) {
    Grid grid;
    grid.on(1, kinds::SlackBus(grid, {.V = 10}));
    Dipole& far = grid.on(2, kinds::PQbus(grid));
    Dipole& transformer = from_slack ? grid.line(1, 2, Complex(0, 0.1), 0, 1.05)
                                     : grid.line(2, 1, Complex(0, 0.1), 0, 1.05);
    transformer.extra["phaseShift"] = 30.0;
    grid.run(newton_raphson::solver(1e-12));
    expect_voltage(far, from_slack ? 1 / 1.05 : 1.05, from_slack ? -30 : 30, 1e-9);
  }
}

// Angles carry over to the next run, also that of a junction without an element.
TEST(Solvers, NextRunStartsFromTheAngles) {
  for (const Method& method : methods) {
    SCOPED_TRACE(method.name);
    Grid grid;
    grid.on(1, kinds::SlackBus(grid, {.V = 10}));
    grid.on(3, kinds::PQbus(grid));
    grid.on(4, kinds::PQbus(grid));
    Dipole& transformer = grid.line(1, 2, Complex(0, 0.1));
    grid.line(2, 3, Complex(0, 0.1));
    grid.line(2, 4, Complex(0, 0.1));
    const LoadFlow solver = method.solver(1e-6, {});
    grid.run(solver);
    transformer.extra["phaseShift"] = 30.0;
    solver(grid);
    EXPECT_GT(grid.iterations, 2);
    solver(grid);
    EXPECT_LE(grid.iterations, 1);
  }
}

// The shunt cancels the susceptances of the lines at the load: the equation of its magnitude is
// singular, those of the angles are not, and lead to 0.2 rad.
TEST(FastDecoupled, SingularMagnitudesLeaveTheCorrectedAngles) {
  TwoBuses grid;
  grid.on(3, kinds::PVbus(grid, {.V = 10}));
  grid.line(2, 3, Complex(0, 0.1));
  grid.on(2, kinds::Admittance(grid, Complex(0, 20)));
  const LoadFlow solver = fast_decoupled::solver(1e-6);
  grid.run(solver);
  EXPECT_EQ(grid.errorMessage, "matrice B' ou B'' singulière");
  EXPECT_EQ(grid.iterations, 1);
  EXPECT_EQ(grid.load.V, 10);
  EXPECT_NEAR(grid.load.phase, 0.2, 1e-12);

  grid.errorMessage.clear();
  grid.busShunts[&grid.load] = Complex(0, -20);
  solver(grid);
  EXPECT_TRUE(grid.converged.value());
}

}  // namespace
