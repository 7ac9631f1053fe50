#include "der/dynamics/battery.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/error.h"

namespace {

using der::Battery;

TEST(Battery, PackHasTheSizeOfItsCells) {
  const Battery battery;
  EXPECT_EQ(battery.data().n_series, 240);
  EXPECT_NEAR(battery.q_ah(), 100000 / 768.0, 1e-9);
  EXPECT_NEAR(battery.r0(), 0.00025 * 240 * 280 * 768 / 100000, 1e-9);
  EXPECT_NEAR(battery.r1() * battery.c1(), 30, 1e-9);
  EXPECT_EQ(Battery({.v_dc_nom = 1000}).data().n_series, 312);  // 312.5
  EXPECT_EQ(Battery({.v_dc_nom = 1}).data().n_series, 1);
  EXPECT_EQ(Battery({.n_series = 16}).data().n_series, 16);
}

TEST(Battery, OpenCircuitVoltageFollowsTheCurve) {
  const Battery battery;
  for (const auto& [soc, volts] :
       {std::pair{0.5, 3.29}, {0.97, 3.48}, {0.9, 3.35}, {-0.2, 2.8}, {1.3, 3.6}}) {
    EXPECT_NEAR(battery.voc(soc), 240 * volts, 1e-9) << soc;
  }
}

TEST(Battery, PowerWindow) {
  struct Case {
    der::BatteryData data;
    Battery::State state;
    double charge, discharge;
  };
  const der::BatteryData strong = {.p_max_kw = 10000, .i_max_c = 20};
  const Case cases[] = {
      {{}, {0.5, 0}, -50, 50},
      {{}, {0.1, 0}, -50, 0},
      {{}, {0.95, 0}, 0, 50},
      {{}, {0.5, 200}, -50, 0},  // below 2.5 V a cell without any current
      {{}, {0.5, -100}, 0, 50},
      // 1 C: 260.4167 A at 792 V behind 0.064512 ohm
      {{.capacity_kwh = 200, .p_max_kw = 400}, {0.6, 0}, -217.139, 195.819},
      // 169.2 V down to 2.5 V a cell and 106.8 V up to 3.65 V, over 0.129024 ohm
      {strong, {0.11, 0}, -747.538, 763.225},
  };
  for (const Case& c : cases) {
    const Battery::PowerWindow window = Battery(c.data).power_limits_kw(c.state);
    EXPECT_NEAR(window.charge, c.charge, 1e-3) << c.state.soc << " " << c.state.v1;
    EXPECT_NEAR(window.discharge, c.discharge, 1e-3) << c.state.soc << " " << c.state.v1;
  }
}

TEST(Battery, CurrentDeliversThePower) {
  const Battery battery;
  const Battery::State state = {0.5, 3};
  for (const double p : {50000.0, -50000.0, 0.0}) {
    const Battery::Flow flow = battery.current_for_power(p, state);
    EXPECT_EQ(flow.p_dc_w, p);
    EXPECT_NEAR(battery.terminal_voltage(flow.i, state) * flow.i, p, 1e-6);
  }
  // More than any load resistance could draw.
  const double most = std::pow(battery.voc(0.5) - 3, 2) / (4 * battery.r0());
  EXPECT_NEAR(battery.current_for_power(2e6, state).p_dc_w, 0.999 * most, 1e-6);
}

TEST(Battery, ConverterLosesPowerBothWays) {
  const Battery battery;
  EXPECT_NEAR(battery.ac_to_dc(50), 51.5464, 1e-4);
  EXPECT_NEAR(battery.ac_to_dc(-50), -48.5, 1e-9);
  const Battery::Derivatives change = battery.derivatives(50, {0.5, 10});
  EXPECT_NEAR(battery.terminal_voltage(change.i, {0.5, 10}) * change.i, 50000 / 0.97, 1e-6);
  EXPECT_NEAR(change.soc, -change.i / 3600 / battery.q_ah(), 1e-12);
  EXPECT_NEAR(battery.derivatives(0, {0.5, 10}).v1, -10 / 30.0, 1e-9);
}

// What leaves the cells is either delivered or lost.
TEST(Battery, ProfileKeepsTheEnergy) {
  const Battery battery({.ocv = {{0, 3.2}}});  // the same voltage at every state of charge
  Battery::State state = {0.5, 0};
  const Battery::Profile profile = battery.simulate({40, 40, -20, 30}, 600, state);
  EXPECT_EQ(profile.p, (Series{40, 40, -20, 30}));
  EXPECT_EQ(profile.soc.back(), state.soc);
  const double delivered = (40 + 40 - 20 + 30) / 6.0;
  const double in_branch = battery.c1() * state.v1 * state.v1 / 2 / 3.6e6;
  EXPECT_NEAR((0.5 - state.soc) * 100, delivered + profile.losses_kwh + in_branch, 2e-3);
}

TEST(Battery, ProfileStopsAtTheEndsOfItsRange) {
  const Battery battery;
  Battery::State state = {0.5, 0};
  const Battery::Profile profile = battery.simulate({50, -50, 0}, 3600, state);
  EXPECT_EQ(profile.p, (Series{0, -50, 0}));
  // The step of 10 s that crosses the limit is the last.
  EXPECT_LT(profile.soc[0], 0.1);
  EXPECT_GT(profile.soc[0], 0.098);
  EXPECT_EQ(profile.soc[1], profile.soc[2]);
  EXPECT_NEAR(profile.v[2], battery.voc(state.soc), 1e-6);  // at rest for an hour
  EXPECT_TRUE(battery.simulate({}, 10, state).p.empty());
}

TEST(Battery, RefusesACircuitWithoutSize) {
  const auto class_name = [](const der::BatteryData& data) -> std::string {
    try {
      Battery battery(data);
    } catch (const Error& error) {
      return error.class_name();
    }
    return "none";
  };
  EXPECT_EQ(class_name({.capacity_kwh = 0}), "ZeroDivisionError");
  EXPECT_EQ(class_name({.capacity_kwh = -1}), "ValueError");
  EXPECT_EQ(class_name({.r0_cell = NAN}), "ValueError");
  EXPECT_EQ(class_name({.v_dc_nom = NAN}), "ValueError");
  EXPECT_EQ(class_name({.ocv = {}}), "ValueError");
  EXPECT_EQ(class_name({.ocv = {{0, 3}, {0, 4}}}), "ValueError");
}

}  // namespace
