#include "shortcircuit/iec60909.h"

#include <gtest/gtest.h>

#include "shortcircuit/error.h"
#include "shortcircuit/result.h"

namespace {

// IEC 60909-0, table of the voltage factor.
TEST(Iec60909, VoltageFactor) {
  struct Case {
    double Un;
    const char* type;
    double tolerance, c;
  };
  const Case cases[] = {
      {1000, "max", 0.06, 1.05},    {1000, "max", 0.08, 1.1}, {1000, "max", 0.0799, 1.05},
      {1000.1, "max", 0.0, 1.1},    {400, "MIN", 0.06, 0.95}, {20e3, "min", 0.06, 1.0},
      {400, "minimal", 0.06, 1.05},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(iec60909::voltage_factor(c.Un, c.type, c.tolerance), c.c) << c.Un << " " << c.type;
  }
}

TEST(Iec60909, LocationInTheWordsOfTheClient) {
  for (const char* far : {"FAR from generators", "ÉLOIGNÉ", "Woɗɗi", "WOƊƊI", "woddi"}) {
    EXPECT_TRUE(iec60909::far_from_generators(far)) << far;
  }
  for (const char* near : {"", "loin", "near"}) EXPECT_FALSE(iec60909::far_from_generators(near));
}

TEST(Iec60909, PeakFactor) {
  const std::pair<Complex, double> cases[] = {
      {{0, 1}, 2},     {{1, 0}, 1.02}, {{0, 0}, 2},
      {{INF, 0}, 2},   {{-0.1, 1}, 2}, {{0.1, 1}, 1.02 + 0.98 * std::exp(-0.3)},
      {{1, -1}, 1.02},
  };
  for (const auto& [Z, kappa] : cases) EXPECT_DOUBLE_EQ(iec60909::kappa(Z), kappa) << Z;
}

// Boundary conditions of the fault types, which the currents must meet whatever the impedances:
// what the faulted phases' voltages and the healthy phases' currents are.
TEST(Iec60909, CurrentsMeetTheConditionsOfTheFault) {
  const Complex E = 1000, Z1(0.3, 2), Z2(0.4, 1.7), Z0(1, 5);
  const auto fault = [&](const char* type) {
    const auto I = iec60909::sequence_fault_currents(type, E, Z1, Z2, Z0);
    const auto [a, b, c] = phases(I);
    const auto [Ua, Ub, Uc] = phases({-I[0] * Z0, E - I[1] * Z1, -I[2] * Z2});
    return std::array{a, b, c, Ua, Ub, Uc};
  };
  const auto zero = [](Complex x) { return std::abs(x) < 1e-9; };
  {
    const auto [a, b, c, Ua, Ub, Uc] = fault("3ph");
    EXPECT_TRUE(zero(Ua) && zero(Ub) && zero(Uc) && zero(a + b + c));
  }
  {
    const auto [a, b, c, Ua, Ub, Uc] = fault("2ph_isolated");
    EXPECT_TRUE(zero(a) && zero(b + c) && zero(Ub - Uc) && !zero(Ub));
  }
  {
    const auto [a, b, c, Ua, Ub, Uc] = fault("2ph_to_ground");
    EXPECT_TRUE(zero(a) && zero(Ub) && zero(Uc) && !zero(b + c));
  }
  {
    const auto [a, b, c, Ua, Ub, Uc] = fault("1ph");
    EXPECT_TRUE(zero(b) && zero(c) && zero(Ua) && !zero(a));
  }
}

TEST(Iec60909, WithoutAWayToEarth) {
  const auto currents = [](const char* type) {
    return iec60909::sequence_fault_currents(type, 10, 1, 1, {INF, 0});
  };
  EXPECT_EQ(currents("1ph"), (std::array<Complex, 3>{}));
  EXPECT_EQ(currents("2ph_to_ground"), currents("2ph_isolated"));
  try {
    currents("3PH");
    ADD_FAILURE();
  } catch (const ShortCircuitError& error) {
    EXPECT_STREQ(
        error.what(),
        "type de défaut inconnu \"3PH\" (attendu : 3ph, 2ph_isolated, 2ph_to_ground, 1ph)");
  }
}

}  // namespace
