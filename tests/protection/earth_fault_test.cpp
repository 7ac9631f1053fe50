#include "feeder.h"

namespace {

// 2000 V of zero sequence and 10 A that lag -V0 by 60 degrees: 30 kW and 52 kvar.
TEST_F(Feeder, DirectionalEarthFaultRelaySeesTheDirectionOfThePower) {
  const Complex lagging = std::polar(5.0, -M_PI / 3);
  const struct {
    const char* what;
    Complex I0;
    Data data;
    double t;
    const char* info;
  } cases[] = {
      {"wattmetric", lagging, {}, 0.55, "32N"},
      {"fault behind", -lagging, {}, INF, ""},
      {"too little power", lagging, {{"dirPs", 15.001}}, INF, ""},
      {"turned to the current", lagging, {{"dirPs", 15.001}, {"dirAngle", 60.0}}, 0.55, "67N"},
      {"turned away", lagging, {{"dirAngle", -45.0}}, INF, ""},
      {"voltage at the threshold", lagging, {{"dirV0", 20.0}}, 0.55, "32N"},
      {"too little voltage", lagging, {{"dirV0", 20.1}}, INF, ""},
      {"current at the threshold", lagging, {{"dirIs", 14.9}}, 0.55, "32N"},  // 3 I0 = 15 A
      {"too little current", lagging, {{"dirIs", 15.1}}, INF, ""},
      {"rounding", 1e-8 * lagging, {{"dirPs", 0.0}}, INF, ""},
      {"current across the voltage", {1e-15, -5}, {{"dirPs", 0.0}}, INF, ""},
      {"own time", lagging, {{"dirT", 0.1}, {"brkTime", 0.0}}, 0.1, "32N"},
  };
  fault.type = "1ph";
  fault.I = {1, 1, 1};
  for (const auto& c : cases) {
    Dipole& dipole = breaker(c.what, {c.I0, 0, 0}, c.data);
    dipole.extra["protType"] = "dir0";
    set(fault.port_v[0], dipole.portIn, 2000);
  }
  const auto devices = evaluate().devices;
  for (std::size_t k = 0; k < std::size(cases); ++k) {
    EXPECT_EQ(devices[k].t, cases[k].t) << cases[k].what;
    EXPECT_EQ(devices[k].info, cases[k].info) << cases[k].what;
  }
  EXPECT_NEAR(devices[0].V0.value(), 20, 1e-9);
  EXPECT_NEAR(devices[0].P0, 15, 1e-9);
  EXPECT_NEAR(devices[0].Q0, 15 * std::sqrt(3), 1e-9);
}

}  // namespace
