#include "der/dynamics/emt.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "base/error.h"

namespace {

using namespace der;

constexpr double pi = std::numbers::pi;

// The sample at that time, for the usual sampling period.
std::size_t at(double t) { return static_cast<std::size_t>(std::lround(t / 0.0001)); }

TEST(EmtInverter, SpaceVectorDropsWhatThePhasesShare) {
  EXPECT_LT(std::abs(abc_to_ab({1, -0.5, -0.5}) - 1.0), 1e-12);
  const Phases phases = ab_to_abc(abc_to_ab({1, 2, 6}));
  for (int phase = 0; phase < 3; ++phase) {
    EXPECT_NEAR(phases[phase], (Phases{-2, -1, 3})[phase], 1e-12);
  }
}

TEST(EmtInverter, GridAndControlFollowFromTheRating) {
  const EMTInverter inverter{.s_kva = 200, .scr = 8, .xr_grid = 3};
  const Complex grid(inverter.Rg(), inverter.wb() * inverter.Lg());
  EXPECT_NEAR(std::abs(grid), 0.8 / 8, 1e-12);
  EXPECT_NEAR(grid.imag() / grid.real(), 3, 1e-12);
  EXPECT_NEAR(1.5 * inverter.vpk() * inverter.ipk(), 200000, 1e-6);
  EXPECT_NEAR(EMTInverter{}.kii(), 0.1 * 1.6 / (100 * pi) * std::pow(800 * pi, 2) / 20, 1e-9);
  EXPECT_NEAR(EMTInverter{.rf_pu = 0.1}.kii(), 0.16 * 800 * pi, 1e-9);
}

TEST(EmtInverter, SteadyStateIsThatOfThePhasors) {
  for (const double f : {50.0, 49.0, 50.5}) {
    const EMTInverter inverter{.scr = 4};
    const EmtRecord record =
        inverter.run({.t_end = 0.3, .p_ref = 80000.0, .q_ref = -20000.0, .grid_f = f});
    const std::size_t k = at(0.29);
    EXPECT_NEAR(record.p[k], 80000, 20);
    EXPECT_NEAR(record.q[k], -20000, 20);
    EXPECT_NEAR(record.f_pll[k], f, 1e-3);
    const Complex v(record.vd[k], record.vq[k]);
    const Complex i(record.id[k], record.iq[k]);
    const Complex drop = Complex(inverter.Rg(), 2 * pi * f * inverter.Lg()) * i;
    // A sample sees the voltage that the converter has just taken, not the mean of its steps.
    EXPECT_NEAR(std::abs(v - drop) / inverter.vpk(), 1, 0.005);
  }
}

// The converter takes each voltage later than it was computed for: hardly any current flows from
// the start when the control turns it on by that time, else 5 % of the rated one.
TEST(EmtInverter, ModulationMakesUpForItsDelay) {
  const EMTInverter inverter{.t_init = 0};
  const EmtRecord record = inverter.run({.t_end = 0.002, .p_ref = 0.0});
  for (std::size_t k = 0; k < record.t.size(); ++k) {
    EXPECT_LT(std::hypot(record.id[k], record.iq[k]), 0.02 * inverter.ipk()) << record.t[k];
  }
}

TEST(EmtInverter, PhasesFollowEachOther) {
  const EMTInverter inverter{.ts = 1.0 / 15000};  // 300 samples in a period
  const EmtRecord record = inverter.run({.t_end = 0.04, .p_ref = 50000.0});
  ASSERT_EQ(record.t.size(), 600u);
  for (const std::size_t k : {0, 40, 170}) {
    EXPECT_NEAR(record.vb[k + 100], record.va[k], 0.01);
    EXPECT_NEAR(record.vc[k + 200], record.va[k], 0.01);
    EXPECT_NEAR(record.ib[k + 100], record.ia[k], 0.01);
    EXPECT_NEAR(
        record.va[k] * record.ia[k] + record.vb[k] * record.ib[k] + record.vc[k] * record.ic[k],
        record.p[k], 0.01);
  }
}

// Half the voltage at a stiff grid: 2 (0.9 - 0.5) of reactive current come before the active one.
TEST(EmtInverter, SupportsTheVoltageInADip) {
  EMTInverter inverter{.scr = 1000};
  const EmtScenario dip = {
      .t_end = 0.6,
      .p_ref = 100000.0,
      .grid_v = {Phases{1, 1, 1}, {{0.1, {0.5, 0.5, 0.5}}, {0.3, {1, 1, 1}}}},
  };
  const EmtRecord supporting = inverter.run(dip);
  const double ipk = inverter.ipk();
  EXPECT_NEAR(-supporting.iq[at(0.29)] / ipk, 0.8, 0.01);
  EXPECT_NEAR(supporting.id[at(0.29)] / ipk, std::sqrt(1.2 * 1.2 - 0.8 * 0.8), 0.01);
  EXPECT_NEAR(supporting.p[at(0.59)], 100000, 20);

  inverter.lvrt = false;
  const EmtRecord plain = inverter.run(dip);
  EXPECT_NEAR(plain.iq[at(0.29)] / ipk, 0, 0.01);
  EXPECT_NEAR(plain.id[at(0.29)] / ipk, 1.2, 0.01);
}

TEST(EmtInverter, AveragingLoopIsCalmInAnUnbalancedDip) {
  const EmtScenario dip = {
      .t_end = 0.3, .p_ref = 50000.0, .grid_v = {Phases{1, 1, 1}, {{0.1, {0.5, 1, 1}}}}};
  const EmtRecord plain = EMTInverter{}.run(dip);
  const EmtRecord averaged = EMTInverter{.pll_wn_hz = 8, .pll_maf = true}.run(dip);
  const auto swing = [](const EmtRecord& record) {
    return ripple(record.f_pll, record.t, 0.26, 0.3);
  };
  EXPECT_GT(swing(plain), 1);
  EXPECT_LT(swing(averaged), 0.1 * swing(plain));
}

TEST(EmtInverter, LoopTurnsOnByAPhaseJump) {
  const EmtRecord record =
      EMTInverter{}.run({.t_end = 0.4, .p_ref = 50000.0, .grid_phase = {0, {{0.05, 0.3}}}});
  double angle = 0;
  for (const double f : record.f_pll) angle += 2 * pi * (f - 50) * 0.0001;
  EXPECT_NEAR(angle, 0.3, 0.001);
  EXPECT_NEAR(record.p.back(), 50000, 20);
}

TEST(EmtInverter, DcLinkSendsOnWhatItIsFed) {
  const EMTInverter inverter{.dc_link = true};
  const EmtRecord record = inverter.run({.t_end = 0.6, .p_pv = {{0, {{0, 40000}, {0.1, 70000}}}}});
  for (const auto& [t, fed] : {std::pair{0.09, 40000.0}, {0.59, 70000.0}}) {
    const double i = std::hypot(record.id[at(t)], record.iq[at(t)]);
    EXPECT_NEAR(record.p[at(t)], fed - 1.5 * inverter.Rf() * i * i, 0.002 * fed) << t;
    EXPECT_NEAR(record.vdc[at(t)], 750, 2) << t;
  }
  // What the capacitor holds comes from the difference, before the control has acted.
  const auto energy = [&](double t) { return 0.0025 * std::pow(record.vdc[at(t)], 2); };
  EXPECT_NEAR(energy(0.1004) - energy(0.1), 30000 * 0.0004, 1);
}

TEST(EmtInverter, RecordsEverySoManySamples) {
  const EMTInverter inverter{.t_init = 0.01};
  EXPECT_EQ(inverter.run({.t_end = 0.001}).t.size(), 10u);
  EXPECT_EQ(inverter.run({.t_end = 0.001, .record_every = 4}).t, (Series{0, 0.0004, 0.0008}));
  EXPECT_TRUE(inverter.run({.t_end = 0.00005}).t.empty());
  EXPECT_FALSE(std::signbit(EMTInverter{.t_init = 0}.run({.t_end = 0.001}).t[0]));
}

TEST(EmtInverter, RefusesWhatItCannotSimulate) {
  struct Case {
    EMTInverter inverter;
    double t_end;
    std::string failure;
  };
  const Case cases[] = {
      {{.s_kva = 0}, 0.1, "RuntimeError: divergence numérique à t = -0.2000 s"},
      {{.v_ll = -0.0}, 0.1, "RuntimeError: divergence numérique à t = -0.2000 s"},
      {{.rf_pu = 1000, .t_init = 0}, 0.1, "RuntimeError: divergence numérique à t = 0.0001 s"},
      {{.ts = 0}, 0.1, "ZeroDivisionError: onduleur : ts ou substeps nul"},
      {{.substeps = -1}, 0.1, "ValueError: onduleur : substeps négatif"},
      {{.t_init = -0.1}, 0.1, "ValueError: onduleur : t_init négatif"},
      {{}, -1, "ValueError: onduleur : t_end négatif"},
      {{}, 1e9, "ValueError: durée ou nombre de pas démesuré"},
      {{.substeps = 1}, 50, "ValueError: trop de valeurs à enregistrer : augmenter decimate"},
  };
  for (const Case& c : cases) {
    std::string failure;
    try {
      c.inverter.run({.t_end = c.t_end, .p_ref = 1000.0});
    } catch (const Error& error) {
      failure = error.class_name() + ": " + error.what();
    }
    EXPECT_EQ(failure, c.failure);
  }
}

TEST(Schedule, LaterStepInTheListCounts) {
  using Steps = std::vector<Schedule<double>::Step>;
  struct Case {
    Steps steps;
    Series expected;  // at 0, 0.1, 0.2 and 0.3
  };
  const Case cases[] = {
      {{}, {7, 7, 7, 7}},
      {{{0, 1}, {0.1, 2}}, {1, 2, 2, 2}},
      {{{0.1, 2}, {0, 1}}, {1, 1, 1, 1}},
      {{{0.1, 1}, {0.1, 2}}, {7, 2, 2, 2}},
      {{{0.3, 1}, {-1, 2}, {0.2, 3}, {0.3, 4}, {0.25, 5}}, {2, 2, 3, 5}},
  };
  for (const Case& c : cases) {
    Schedule<double> schedule(7, c.steps);
    for (int k = 0; k < 4; ++k) EXPECT_EQ(schedule.at(k / 10.0), c.expected[k]) << k;
  }
}

TEST(Ripple, CoversTheWindowWithoutItsEnd) {
  const Series t = {0, 1, 2, 3};
  const Series x = {9, -1, 4, 8};
  EXPECT_EQ(ripple(x, t, 1, 3), 5);
  EXPECT_EQ(ripple(x, t, 2, 2.5), 0);
  EXPECT_THROW(ripple(x, t, 3.5, 9), Error);
}

}  // namespace
