#include "bridge/drawing/rows.h"

#include <gtest/gtest.h>

#include "bridge/drawing/rms_case.h"
#include "bridge/drawn.h"

namespace {

// Two breakers with a line between them, 4 ohm, beside a cable of 4 ohm.
struct Ring {
  Ring() : drawn(drawing()), rms(build_rms(drawn.network, drawn.request)) {}

  static Drawing drawing() {
    Drawing drawing;
    drawing.add("SlackBus", element("V", "20"), "1", "N");
    drawing.add("Switch", element("name", "A - amont"), "1", "2");
    drawing.add("Impedance", element("name", "ligne") + element("R_X", "[0, 4]"), "2", "3");
    drawing.add("Switch", element("name", "B"), "4", "3");
    drawing.add("Impedance", element("name", "câble") + element("R_X", "[0, 4]"), "4", "1");
    drawing.add("PQbus", element("Pload", "1"), "4", "N");
    return drawing;
  }

  Drawn drawn;
  RMSCase rms;
};

TEST(Rows, EachSwitchNeedsItsOwnClosing) {
  struct Step {
    char action;  // + closes
    const char* name;
    int carrying;  // rows
    const char* obstacles = "";
  };
  const std::vector<Step> sequences[] = {
      {{'-', "A", 1}, {'-', "B", 1}, {'+', "A", 1, "B"}, {'+', "B", 2}},
      // A breaker brings back its line, but a line no breaker.
      {{'-', "ligne", 1}, {'+', "B", 2}},
      {{'-', "ligne", 1}, {'-', "B", 1}, {'+', "ligne", 1, "B"}, {'+', "B", 2}},
      {{'-', "câble", 1}, {'-', "B", 0}, {'+', "A", 0, "B"}, {'+', "câble", 1}, {'+', "B", 2}},
      {{'-', "A - amont+ligne+B+câble", 0}, {'+', "B", 0, "A - amont"}, {'+', "A", 1}},
      {{'-', "B", 1}, {'-', "câble", 0}, {'+', "A - amont+ligne+B+câble", 2}},
  };
  for (const auto& sequence : sequences) {
    Ring ring;
    Rows& rows = *ring.rms.rows.at(0);
    der::rms::RLine& line = ring.rms.sim.net.lines.at(0);
    const double both = line.x;
    std::string so_far;
    for (const auto& [action, name, carrying, obstacles] : sequence) {
      so_far += std::string(" ") + action + name;
      if (action == '+') {
        EXPECT_EQ(rows.obstacles(name), obstacles) << so_far;
        rows.close(name, line);
      } else {
        rows.open(name, line);
      }
      EXPECT_EQ(line.in_service, carrying > 0) << so_far;
      if (carrying > 0) {
        EXPECT_NEAR(line.x, 2 * both / carrying, 1e-4 * both) << so_far;
      }
    }
  }
}

}  // namespace
