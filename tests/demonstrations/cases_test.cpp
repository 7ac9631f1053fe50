#include "demonstrations/cases.h"

#include <gtest/gtest.h>

#include "der/feeder/loadflow3ph.h"

namespace {

TEST(Cases, FeederOf33BusesHasItsPublishedLoadFlow) {
  const der::LoadFlowResult result = der::loadflow3ph::solve(cases::ieee33());
  EXPECT_NEAR(result.losses().real(), 202.7, 0.05);
  EXPECT_NEAR(result.v_min().value, 0.9131, 5e-5);
  EXPECT_EQ(result.names->buses[result.v_min().bus], "18");
  EXPECT_NEAR(result.S_load.real(), 3715, 1e-3);
  EXPECT_NEAR(result.S_load.imag(), 2300, 1e-3);
}

TEST(Cases, UnbalancedFeederDrawsOnAllPhases) {
  der::Feeder feeder = cases::lv_feeder_unbalanced();
  Complex load;
  for (const der::Load& drawn : feeder.loads) {
    for (const auto& [phase, power] : drawn.s) load += power;
  }
  EXPECT_NEAR(std::abs(load - Complex(120, 45)), 0, 1e-9);
  EXPECT_NEAR(std::abs(feeder.lines[4].z(0, 1) - Complex(0.0256, 0.0064)), 0, 1e-12);
  EXPECT_EQ(feeder.ders.size(), 3u);
  feeder.ders.clear();
  EXPECT_EQ(cases::lv_feeder_unbalanced().ders.size(), 3u);
}

}  // namespace
