#include "der/automation/normal_operation.h"

#include <gtest/gtest.h>

#include "grids.h"

namespace {

using namespace der::flisr;

// Five lines of 28 ohm from one busbar, each with 500 kW at its end. What stands there at the
// voltage v has v + 0.035 / v at the busbar.
TEST(NormalOperation, KnowsWhatEachPartDraws) {
  GridDrawing drawing("S");
  drawing.section("S", "T", {.z = 4});
  for (const char* name : {"A", "B", "C", "D", "E"}) {
    drawing.line("T", name, 12, 28).load(name + std::string("12"), 1, 500);
  }
  const Zones zones(drawing.grid);
  Checks checks(drawing.grid, zones, {.vmin = 0.92});
  const NormalOperation normal(zones, checks);
  ASSERT_EQ(normal.parts.all.size(), 5u);
  const Part& part = normal.parts.all[1];
  EXPECT_EQ(normal.parts.of_node[drawing.node("B7")], 1);
  EXPECT_FALSE(normal.parts.of_node[drawing.node("T")]);
  const double v = std::abs(normal.voltages[drawing.node("T")]);
  EXPECT_NEAR(v, 0.973, 0.001);
  EXPECT_NEAR(part.lowest, 0.92 + 0.035 / 0.92, 3e-6);
  EXPECT_NEAR(part.highest, v + 0.02, 1e-12);
  for (const double end : {0.925, 0.93, 0.94, 0.945}) {
    EXPECT_NEAR(part.equivalent.power(end + 0.035 / end).real(), 500 + 500 * 0.035 / (end * end),
                1e-5);
  }
}

}  // namespace
