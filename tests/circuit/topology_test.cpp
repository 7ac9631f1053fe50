#include <gtest/gtest.h>

#include "circuits.h"

namespace {

TEST(Topology, RingOfSeriesElementsGetsOneNode) {
  Network network;
  Dipole& a = kinds::DCvoltageSource(network, 10);
  Dipole& b = kinds::Resistor(network, 1);
  Dipole& c = kinds::Resistor(network, 1);
  join({&a.portOut, &b.portOut});
  join({&b.portIn, &c.portIn});
  join({&c.portOut, &a.portIn});
  network.findNodes();
  network.findBranches();
  ASSERT_EQ(network.numNodes, 1);
  EXPECT_EQ(a.portIn.numNode, 0);
  ASSERT_EQ(network.branches.size(), 1u);
  const Branch& ring = network.branches[0];
  EXPECT_TRUE(ring.isSelfLoop());
  ASSERT_EQ(ring.chain.size(), 3u);
  EXPECT_EQ(ring.chain[1].dipole, &b);
  EXPECT_EQ(ring.chain[1].sense, -1);
}

TEST(Topology, BusesMeetOnTheNeutral) {
  Network network;
  Dipole& slack = kinds::SlackBus(network);
  Dipole& load = kinds::PQbus(network);
  Dipole& line = kinds::Impedance(network, 1);
  join({&slack.portOut, &load.portOut});
  join({&slack.portIn, &line.portIn});
  join({&load.portIn, &line.portOut});
  network.findNodes();
  network.findBranches();
  EXPECT_EQ(slack.portOut.numNode, 0);
  EXPECT_EQ(slack.portIn.numNode, 1);
  EXPECT_EQ(load.portIn.numNode, 2);
  ASSERT_EQ(network.branches.size(), 3u);
  EXPECT_EQ(network.branches[0].chain[0].sense, -1);
  EXPECT_EQ(network.branches[2].nodeIn, 1);
  EXPECT_EQ(network.branches[2].nodeOut, 2);
  EXPECT_EQ(network.findBranchesBetweenNodes(load.portIn, slack.portIn).size(), 1u);
}

// Whichever way the bus is drawn.
TEST(Topology, BusMayReachTheNeutralThroughASwitch) {
  Network network;
  Dipole& load = kinds::PQbus(network);
  Dipole& away = kinds::PQbus(network);
  Dipole& towards = kinds::PQbus(network);
  Dipole& closed = network.add("Switch");
  join({&load.portIn, &away.portOut, &towards.portIn});
  join({&closed.portIn, &away.portIn, &towards.portOut});
  join({&closed.portOut, &load.portOut});
  network.networkNeutralPortId = load.portOut.Id = 9;
  network.findNodes();
  for (const Dipole* bus : {&load, &away, &towards}) {
    EXPECT_EQ(bus->getBusIndex(), load.portIn.numNode) << bus->number;
  }
}

// However its star point is earthed, and whichever way it is drawn.
TEST(Topology, BusMayHaveAStarPoint) {
  for (const char* earthing :
       {"nothing", "open switch", "device", "device behind an open switch"}) {
    for (const bool turned : {false, true}) {
      SCOPED_TRACE(std::string(earthing) + (turned ? ", turned" : ""));
      Network network;
      Dipole& generator = kinds::PVbus(network);
      Dipole& line = kinds::Impedance(network, 1);
      Dipole& load = kinds::PQbus(network);
      Port& live = turned ? generator.portOut : generator.portIn;
      Port* star = turned ? &generator.portIn : &generator.portOut;
      join({&live, &line.portIn});
      join({&line.portOut, &load.portIn});
      const auto earth = [&star](Dipole& dipole) -> Dipole& {
        join({star, &dipole.portIn});
        star = &dipole.portOut;
        return dipole;
      };
      const std::string_view text = earthing;
      if (text.ends_with("open switch")) earth(network.add("Switch")).R = INF;
      if (text.starts_with("device")) earth(kinds::PQbus(network)).equipment = Equipment::earthing;
      if (text != "nothing") join({star, &load.portOut});
      network.networkNeutralPortId = load.portOut.Id = 9;
      network.findNodes();
      EXPECT_EQ(generator.getBusIndex(), live.numNode);
    }
  }
}

TEST(Topology, NamedNeutralIsNodeZeroAndAMissingOneIsToldOnce) {
  Network network;
  Dipole& a = kinds::Resistor(network, 1);
  Dipole& b = kinds::Resistor(network, 1);
  b.portOut.Id = 9;
  join({&a.portOut, &b.portIn});
  network.networkNeutralPortId = 9;
  network.findNodes();
  EXPECT_EQ(b.portOut.numNode, 0);
  network.networkNeutralPortId = 7;
  network.findNodes();
  network.findNodes();
  EXPECT_EQ(network.warnings, std::vector<std::string>{"port neutre 7 introuvable"});
}

TEST(Topology, JunctionsFollowEveryChange) {
  Network network;
  Dipole& a = kinds::Resistor(network, 1);
  Dipole& b = kinds::Resistor(network, 1);
  Dipole& c = kinds::Resistor(network, 1);
  const auto terminals = [&] {
    network.findNodes();
    return network.portsAt(a.portOut).size();
  };
  EXPECT_EQ(terminals(), 1u);
  join({&a.portOut, &b.portIn, &c.portIn});
  EXPECT_EQ(terminals(), 3u);
  c.removeFromNetwork();
  EXPECT_EQ(terminals(), 2u);
  kinds::Resistor(network, 1).portIn.connect(b.portIn);
  EXPECT_EQ(terminals(), 3u);
}

TEST(Topology, FreeEndsAndIsolatedElements) {
  Network network;
  Dipole& loop = kinds::Resistor(network, 1);  // both terminals joined to each other
  join({&loop.portIn, &loop.portOut});
  Dipole& isolated = kinds::Resistor(network, 1);
  Dipole& chain = kinds::Resistor(network, 1);
  Dipole& end = kinds::Resistor(network, 1);
  join({&chain.portOut, &end.portIn});
  network.findNodes();
  network.findBranches();
  EXPECT_EQ(network.numNodes, 2);
  EXPECT_EQ(isolated.portIn.numNode, std::nullopt);
  ASSERT_EQ(network.branches.size(), 3u);
  EXPECT_TRUE(network.branches[0].isSelfLoop());
  EXPECT_EQ(network.branches[1].nodeOut, std::nullopt);
}

}  // namespace
