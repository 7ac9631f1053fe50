#include "protection/characteristics.h"

#include <gtest/gtest.h>

#include "base/complex.h"

namespace {

using protection::curve_time;
using protection::fuse_time;

// Points of the published curves at a time multiplier of 1.
TEST(Characteristics, InverseCurvesPassThroughTheirPublishedPoints) {
  const struct {
    const char* curve;
    double m, t;
  } points[] = {{"SI", 2, 10.029},    {"SI", 10, 2.9706}, {"VI", 2, 13.5},
                {"VI", 10, 1.5},      {"EI", 2, 26.667},  {"EI", 10, 0.80808},
                {"LTI", 2, 120},      {"MI", 2, 3.8032},  {"IVI", 10, 0.68908},
                {"IEI", 10, 0.40655}, {"si", 10, 2.9706}, {"7.0", 10, 2.9706}};
  for (const auto& [curve, m, t] : points) {
    EXPECT_NEAR(curve_time(curve, m, 1), t, 1e-4 * t) << curve << " at " << m;
    EXPECT_DOUBLE_EQ(curve_time(curve, m, 0.2), 0.2 * curve_time(curve, m, 1)) << curve;
    EXPECT_EQ(curve_time(curve, 1, 1), INF) << curve;
  }
}

TEST(Characteristics, DefiniteTimeIsTheMultiplier) {
  EXPECT_EQ(curve_time("dt", 1, 0.4), INF);
  EXPECT_EQ(curve_time("DT", 1.0000001, 0.4), 0.4);
  EXPECT_EQ(curve_time("DT", 50, 0.4), 0.4);
}

TEST(Characteristics, FuseMeltsAlongItsPoints) {
  const std::pair<double, double> points[] = {{2, 300}, {2.5, 84.485}, {3, 30},
                                              {8, 0.3}, {20, 0.01},    {40, 0.0025}};
  for (const auto& [m, t] : points) EXPECT_NEAR(fuse_time(m), t, 1e-5 * t) << m;
  EXPECT_EQ(fuse_time(1.6), INF);
}

}  // namespace
