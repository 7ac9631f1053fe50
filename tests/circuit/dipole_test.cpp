#include <gtest/gtest.h>

#include "base/error.h"
#include "circuits.h"

namespace {

constexpr double eps = 1e-12;

TEST(Dipole, ImpedanceAtTheFrequencyOfTheNetwork) {
  struct Case {
    const char* what;
    double f;
    std::function<void(Dipole&)> set;
    Complex Z;
  };
  const Case cases[] = {
      {"nothing set: a short", 50, [](Dipole&) {}, 0},
      {"R and L", 50, [](Dipole& d) { d.R = 1, d.L = 0.1; }, {1, 31.415926535897935}},
      {"R, L and C",
       50,
       [](Dipole& d) { d.R = 1, d.L = 0.1, d.C = 1e-4; },
       {1, -0.41506208248113197}},
      {"an inductor at 0 Hz", 0, [](Dipole& d) { d.L = 0.1; }, 0},
      {"a capacitor at 0 Hz", 0, [](Dipole& d) { d.C = 1; }, Z_OPEN},
      {"no capacitance is not absent capacitance", 50, [](Dipole& d) { d.C = 0; }, Z_OPEN},
      {"infinite reactance", 50, [](Dipole& d) { d.R = 5, d.L = INF; }, Z_OPEN},
      {"a current source", 50, [](Dipole& d) { d.setType("DCcurrentSource"); }, Z_OPEN},
      {"0 siemens", 50, [](Dipole& d) { d.setAdmittance(0); }, Z_OPEN},
      {"infinite siemens", 50,
       [](Dipole& d) {
         d.setAdmittance({INF, 0});
       },
       0},
      {"B on a short", 50, [](Dipole& d) { d.setB(0.02); }, {0, -50}},
      {"G, then B, on an open element",
       50,
       [](Dipole& d) { d.R = INF, d.setG(0.1), d.setB(-0.02); },
       {9.615384615384615, 1.9230769230769227}},
  };
  for (const Case& c : cases) {
    Network network(c.f);
    Dipole& dipole = kinds::Resistor(network);
    c.set(dipole);
    const Complex Z = dipole.Z();
    if (is_inf(c.Z)) {
      EXPECT_EQ(Z, Z_OPEN) << c.what;
      EXPECT_EQ(dipole.Y(), 0.0) << c.what;
    } else {
      EXPECT_LT(std::abs(Z - c.Z), eps) << c.what;
    }
  }
}

TEST(Dipole, AdmittanceKeepsItsOtherPartAndFreezesTheReactance) {
  Network network;
  Dipole& inductor = kinds::Inductor(network, 0.1);
  EXPECT_NEAR(inductor.B(), -0.03183098861837907, eps);
  inductor.setG(0.5);
  EXPECT_NEAR(inductor.R, 1.99192702384858, eps);
  EXPECT_NEAR(inductor.Xs, 0.12681001284953167, eps);
  network.f = 60;
  EXPECT_NEAR(inductor.X(), 0.12681001284953167, eps);
}

TEST(Dipole, SourcesMarkTheirTerminals) {
  Network network;
  Dipole& source = kinds::ACvoltageSource(network, 0);
  EXPECT_EQ(source.portIn.sign, 0);
  source.setE(-5);
  EXPECT_EQ(source.portIn.sign, -1);
  EXPECT_EQ(source.portOut.sign, 1);
  source.switch_off();
  EXPECT_FALSE(source.isActive());
  EXPECT_EQ(source.portOut.sign, 1);
}

TEST(Dipole, RoleFollowsTheType) {
  Network network;
  Dipole& dipole = kinds::Resistor(network, 1);
  EXPECT_FALSE(dipole.isBus());
  dipole.setType("PQbus");
  EXPECT_TRUE(dipole.isBus());
  for (const char* type : {"pqbus", "PQbus ", ""}) {
    dipole.setType(type);
    EXPECT_FALSE(dipole.isBus()) << type;
  }
}

TEST(Dipole, BusIndexSkipsTheNeutral) {
  Network network;
  Dipole& bus = kinds::PQbus(network);
  bus.portIn.Id = 10;
  const auto index = [&](std::optional<int> in, std::optional<int> out) {
    bus.portIn.numNode = in;
    bus.portOut.numNode = out;
    return bus.getBusIndex();
  };
  EXPECT_EQ(index(3, 0), 3);
  EXPECT_EQ(index(0, 5), 5);
  EXPECT_EQ(index(4, 6), 4);
  EXPECT_EQ(index(0, std::nullopt), std::nullopt);
  network.networkNeutralPortId = 10;
  EXPECT_EQ(index(2, 7), 7);
}

TEST(Dipole, LeavesItsNetworkOnce) {
  Network network;
  Dipole& first = kinds::Resistor(network);
  Dipole& second = kinds::Resistor(network);
  join({&second.portIn, &first.portOut});
  first.removeFromNetwork();
  EXPECT_EQ(network.networkComponents, std::vector<Dipole*>{&second});
  EXPECT_EQ(second.number, 0);  // lists over all elements count on it
  EXPECT_TRUE(second.portIn.connectedPorts().empty());
  EXPECT_THROW(first.removeFromNetwork(), Error);
}

}  // namespace
