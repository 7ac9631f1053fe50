#include "circuit/earthing_switches.h"

#include <gtest/gtest.h>

#include "base/error.h"
#include "circuit/parts.h"
#include "circuits.h"

namespace {

/// A grid with a line to a town, and behind a closed breaker a village with a cable.
struct EarthingSwitches : testing::Test {
  Network network;
  Dipole& slack = kinds::SlackBus(network, {.V = 20});
  Dipole& line = kinds::Impedance(network, {1, 1});
  Dipole& town = kinds::PQbus(network, {.Pload = 2});
  Dipole& breaker = network.add("Switch", "breaker");
  Dipole& village = kinds::PQbus(network, {.Pload = 1});
  Dipole& cable = kinds::Impedance(network, {1, 1}, "cable");
  Dipole& earthing = network.add("Switch", "earthing");

  EarthingSwitches() {
    earthing.R = breaker.R = 1e-4;
    join({&slack.portOut, &town.portOut, &village.portOut});
    join({&slack.portIn, &line.portIn});
    join({&line.portOut, &town.portIn, &breaker.portIn});
    join({&breaker.portOut, &village.portIn, &cable.portIn});
  }
  bool is_earthed(const Dipole& bus) {
    network.findNodes();
    return earthing_switches::earthed(network)[place(bus.portIn)];
  }
  void expect_refusal() {
    network.findNodes();
    EXPECT_THROW(earthing_switches::check(network), Error);
  }
};

// One may be closed where the network is dead.
TEST_F(EarthingSwitches, EarthWhatLinesAndContactsLeadTo) {
  join({&earthing.portIn, &village.portIn});
  join({&earthing.portOut, &slack.portOut});
  expect_refusal();
  breaker.R = INF;
  EXPECT_TRUE(is_earthed(village));
  EXPECT_FALSE(is_earthed(town));
  EXPECT_NO_THROW(earthing_switches::check(network));
}

TEST_F(EarthingSwitches, MayStandBeforeAnAmmeter) {
  Dipole& meter = network.add("Amperemeter");
  join({&earthing.portIn, &village.portIn});
  join({&earthing.portOut, &meter.portIn});
  join({&meter.portOut, &slack.portOut});
  expect_refusal();
}

// A load may be drawn as an impedance with its switch behind it.
TEST_F(EarthingSwitches, AreNamedAtTheFarEndOfALine) {
  join({&cable.portOut, &earthing.portIn});
  join({&slack.portOut, &earthing.portOut});
  EXPECT_FALSE(is_earthed(village));
  earthing_switches::check(network);
  EXPECT_EQ(network.warnings,
            std::vector<std::string>{
                "earthing : fermé entre cable et le neutre, cable compte comme une charge"});
}

// An ammeter across the grid makes its busbar look like the neutral, with a switch that leads
// nowhere.
TEST_F(EarthingSwitches, EarthNothingAtALooseEnd) {
  Dipole& meter = network.add("Amperemeter");
  join({&slack.portIn, &meter.portIn, &earthing.portIn});
  join({&slack.portOut, &meter.portOut});
  EXPECT_FALSE(is_earthed(village));
  EXPECT_NO_THROW(earthing_switches::check(network));
}

}  // namespace
