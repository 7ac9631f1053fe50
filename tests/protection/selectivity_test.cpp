#include <gtest/gtest.h>

#include "protection/protection.h"
#include "shortcircuit/fault.h"

namespace {

using Texts = std::vector<std::string>;

/// A drawing of 20 kV with breakers of definite time. One without a time has no relay.
struct Breakers : Drawing {
  Breakers() { header("grid-voltage", "20000"); }

  void source(const char* point) { add("SlackBus", element("Xd", "2"), point, "N"); }
  void line(const char* from, const char* to) {
    add("Impedance", element("R_X", "[1, 1]"), from, to);
  }
  void breaker(const char* name, double t, const char* from, const char* to,
               const char* pickup = "1") {
    add("Switch",
        element("name", name) + element("protType", t > 0 ? "oc" : "none") +
            element("ocIs", pickup) + element("ocCurve", "DT") +
            element("ocTms", std::to_string(t)) + element("brkTime", "0"),
        from, to);
  }
  Texts warnings(const char* place, const char* type = "3ph") const {
    const ComputedFault fault(*this, type, port_on(place));
    return protection::evaluate(fault.network, fault.result, fault.elements)->warnings;
  }
};

TEST(Selectivity, BreakersFurtherOffHaveToWait) {
  const struct {
    const char* what;
    std::vector<double> times;  ///< of Q1, Q2, Q3 from the grid to the fault, and Q4 beyond it
    Texts warnings;
  } cases[] = {
      {"in steps", {0.9, 0.5, 0.1}, {}},
      {"a step too short",
       {0.9, 0.35, 0.1},
       {"sélectivité : Q2 déclenche à 0.350 s, moins de 0.30 s après Q3 (0.100 s)"}},
      {"upstream first, however long before",
       {0.05, 0.9, 0.5},
       {"sélectivité : Q1 déclenche à 0.050 s, avant Q3 (0.500 s), plus proche du défaut"}},
      {"upstream a little before",
       {1, 0.4, 0.5},
       {"sélectivité : Q2 déclenche à 0.400 s, avant Q3 (0.500 s), plus proche du défaut"}},
      {"together, whichever is drawn first",
       {1, 0.1, 0.1},
       {"sélectivité : Q2 déclenche à 0.100 s, moins de 0.30 s après Q3 (0.100 s)"}},
      {"no relay next to the fault",
       {0.3, 0.1, 0},
       {"sélectivité : Q1 déclenche à 0.300 s, moins de 0.30 s après Q2 (0.100 s)"}},
      {"both sides have to open", {0.9, 0.6, 0.2, 0.1}, {}},
      {"each side has its own order",
       {0.9, 0.45, 0.5, 0.1},
       {"sélectivité : Q2 déclenche à 0.450 s, avant Q3 (0.500 s), plus proche du défaut"}},
  };
  for (const auto& [what, times, expected] : cases) {
    Breakers drawing;
    drawing.source("A");
    drawing.breaker("Q1", times[0], "A", "B");
    drawing.line("B", "C");
    drawing.breaker("Q2", times[1], "D", "C");
    drawing.line("D", "E");
    drawing.breaker("Q3", times[2], "E", "F");
    drawing.line("F", "G");
    if (times.size() > 3) {
      drawing.line("G", "H");
      drawing.breaker("Q4", times[3], "H", "I");
      drawing.add("PVbus", element("Xd", "3"), "I", "N");
    }
    EXPECT_EQ(drawing.warnings("G"), expected) << what;
  }
}

// Two lines side by side, with breakers at both ends. The sound one feeds the fault through the far
// end of the other, and has to wait for that alone.
TEST(Selectivity, LineBesideTheFault) {
  Breakers drawing;
  drawing.source("A");
  drawing.breaker("A1", 0.9, "A", "A1");
  drawing.line("A1", "M");
  drawing.line("M", "B1");
  drawing.breaker("B1", 0.4, "B1", "B");
  drawing.breaker("A2", 0.3, "A", "A2");
  drawing.line("A2", "B2");
  drawing.breaker("B2", 0.8, "B2", "B");
  EXPECT_EQ(
      drawing.warnings("M"),
      Texts{"sélectivité : A2 déclenche à 0.300 s, avant B1 (0.400 s), plus proche du défaut"});
}

// In an earth fault, cables feed residual current through the breakers of healthy feeders.
TEST(Selectivity, HealthyFeederBesideAnEarthFault) {
  for (const char* beyond : {"", "converter", "ring"}) {
    Breakers drawing;
    drawing.source("A");
    drawing.add("PQbus",
                element("derType", "earthing") + element("earthMode", "resistance") +
                    element("earthR", "40"),
                "A", "N");
    drawing.breaker("Q1", 0.1, "A", "B");
    drawing.line("B", "C");
    drawing.add("Capacitor", element("C", "3e-6"), "B", "N");
    drawing.add("Capacitor", element("C", "3e-6"), "C", "N");
    drawing.breaker("Q2", 0.5, "A", "D");
    if (beyond == std::string("converter")) {
      drawing.add("PVbus", element("derType", "wind") + element("Sn", "14"), "C", "N");
    }
    if (beyond == std::string("ring")) {
      drawing.line("C", "E");
      drawing.breaker("Q3", 0.9, "E", "A");
    }
    EXPECT_EQ(
        drawing.warnings("D", "1ph"),
        Texts{"sélectivité : Q1 déclenche à 0.100 s, avant Q2 (0.500 s), plus proche du défaut"})
        << beyond;
    EXPECT_EQ(drawing.warnings("A", "1ph"), Texts{}) << beyond;
  }
}

TEST(Selectivity, BreakerThatDoesNotSeeTheFault) {
  const struct {
    const char* what;
    const char* pickup;  ///< of the breaker next to the fault
    const char* place;
    Texts warnings;
  } cases[] = {
      {"sees it", "100", "D", {}},
      {"doesn't see it",
       "90000",
       "D",
       {"sélectivité : Q1 déclenche à 0.500 s, car Q2, plus proche du défaut, ne déclenche pas"}},
      {"has nothing to see", "90000", "C", {}},
  };
  for (const auto& [what, pickup, place, expected] : cases) {
    Breakers drawing;
    drawing.source("A");
    drawing.breaker("Q1", 0.5, "A", "B");
    drawing.line("B", "C");
    drawing.breaker("Q2", 0.1, "D", "C", pickup);
    drawing.line("D", "E");
    EXPECT_EQ(drawing.warnings(place), expected) << what;
  }
}

// Of two ways to the fault, one is longer.
TEST(Selectivity, BlindBreakerWithMostCurrentIsNamed) {
  for (const char* drawn_first : {"near", "far"}) {
    Breakers drawing;
    drawing.source("A");
    drawing.breaker("Q1", 0.5, "A", "B");
    drawing.line("B", "C");
    drawing.line("C", "far1");
    drawing.line("C", "near1");
    drawing.line("far1", "far");
    for (const char* way : {drawn_first, drawn_first == std::string("far") ? "near" : "far"}) {
      drawing.breaker(way, 0.1, way == std::string("far") ? "far" : "near1", "D", "90000");
    }
    EXPECT_EQ(
        drawing.warnings("D"),
        Texts{"sélectivité : Q1 déclenche à 0.500 s, car near, plus proche du défaut, ne déclenche "
              "pas"})
        << drawn_first;
  }
}

// In an isolated network without capacitances, converters feed the generators all the same.
TEST(Selectivity, EarthFaultWithoutCurrent) {
  Breakers drawing;
  drawing.source("A");
  drawing.breaker("Q1", 0.5, "A", "B");
  drawing.add("PVbus", element("derType", "wind") + element("Sn", "14"), "B", "N");
  drawing.breaker("Q2", 0.1, "A", "C", "90000");
  drawing.line("C", "D");
  EXPECT_EQ(drawing.warnings("C", "1ph"), Texts{});
}

}  // namespace
