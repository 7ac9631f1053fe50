#include "nodal/no_load.h"

#include <gtest/gtest.h>

namespace {

constexpr Complex j{0, 1};

void expect_near(Complex actual, Complex expected, const char* what) {
  EXPECT_LT(std::abs(actual - expected), 1e-9 * std::abs(expected)) << what << ": " << actual;
}

TEST(NoLoad, EachPartHasTheVoltageOfItsFirstSource) {
  // 0 -3.15:1- 1 -- 2, and apart from them 3 -- 4; nothing feeds 5.
  const std::vector<Joint> joints = {{0, 1, 3.15}, {2, 1}, {3, 4, 0.5}};
  const auto V = no_load_voltages(6, joints, {{0, 63}, {2, 21}, {4, 10}, {3, 7}});
  EXPECT_EQ(V, (std::vector<Complex>{63, 20, 20, 5, 10, 0}));
}

// Two ratios in a row may leave a voltage of 0, which is passed on once, like any other.
TEST(NoLoad, VoltagesTooSmallForANumberAreReachedOnce) {
  std::vector<Joint> joints = {{0, 1, 1e200}, {1, 2, 1e200}};
  for (int node = 2; node < 40; ++node) joints.insert(joints.end(), 2, {node, node + 1});
  EXPECT_EQ(no_load_voltages(41, joints, {{0, 20}})[40], 0.0);
}

TEST(NoLoad, TransformersOnUnlikeTapsShareTheirDifference) {
  // Two of them between the source and one busbar, which a coupler joins; another coupler lies in a
  // part that nothing feeds. V = Σ y V0/r / Σ y.
  const Complex y = 1.0 / (0.1 + 2.0 * j);
  const Complex expected = (20.0 * y + 20 / 0.975 * 3.0 * y) / (4.0 * y);
  const std::vector<Joint> joints = {{0, 1, 1, y},
                                     {0, 2, 0.975, 3.0 * y},
                                     {1, 2, 1, {INF, 0}},
                                     {2, 3, 50, 1000},
                                     {4, 5, 1, {INF, 0}}};
  for (const bool turned : {false, true}) {
    const auto V = no_load_voltages(
        6, turned ? std::vector<Joint>(joints.rbegin(), joints.rend()) : joints, {{0, 20}});
    expect_near(V[1], expected, "first section");
    expect_near(V[2], expected, "second section");
    expect_near(V[3], expected / 50.0, "low voltage");
  }
}

TEST(NoLoad, APhaseShiftThatOneWayLacksDrivesACurrent) {
  const Complex shift = std::polar(1.0, 0.2);
  const auto V = no_load_voltages(2, {{0, 1, 1, 1}, {0, 1, shift, 1}}, {{0, 1}});
  expect_near(V[1], (1.0 + 1.0 / shift) / 2.0, "half way between both");
}

}  // namespace
