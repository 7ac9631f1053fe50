#include <gtest/gtest.h>

#include "base/error.h"
#include "circuits.h"

namespace {

constexpr double eps = 1e-12;

/// A chain between two nodes, built by hand.
struct Chain : Branch {
  explicit Chain(std::vector<Link> elements) : links(std::move(elements)) {
    chain = links;
    nodeIn = 1;
    nodeOut = 2;
  }
  Chain(const Chain&) = delete;
  Chain& operator=(const Chain&) = delete;

  const std::vector<Link> links;
};

Dipole& transformer(Network& network, double ratio, Complex Z) {
  Dipole& dipole = kinds::Impedance(network, Z);
  dipole.extra["tapRatio"] = ratio;
  return dipole;
}

TEST(DipoleRatio, ComesFromReadableEntriesOnly) {
  struct Case {
    Value magnitude, degrees;
    Complex ratio;
  };
  const Case cases[] = {
      {{}, {}, 1},
      {1.05, 30.0, {0.9093266739736606, 0.5249999999999999}},
      {0.95, {}, 0.95},
      {true, {}, 1},
      {0.0, 30.0, 1},
      {-1.0, 30.0, 1},
      {INF, {}, 1},
      {"abc", 30.0, 1},
      {2.0, std::nan(""), 1},
  };
  for (const Case& c : cases) {
    Network network;
    Dipole& dipole = kinds::Resistor(network);
    if (!c.magnitude.empty()) dipole.extra["tapRatio"] = c.magnitude;
    if (!c.degrees.empty()) dipole.extra["phaseShift"] = c.degrees;
    EXPECT_LT(std::abs(dipole_ratio(dipole) - c.ratio), eps) << c.magnitude.text();
  }
  Network network;
  Dipole& dipole = kinds::Resistor(network);
  dipole.extra["phaseShift"] = INF;
  EXPECT_THROW(dipole_ratio(dipole), Error);
}

TEST(Branch, RatiosReferImpedancesToTheFarSide) {
  Network network;
  Dipole& a = transformer(network, 2, 1);
  Dipole& b = kinds::Resistor(network, 1);
  Dipole& c = transformer(network, 4, 1);
  const Equivalent chain = Chain({{&a, 1}, {&b, 1}, {&c, -1}}).equivalent();
  EXPECT_LT(std::abs(chain.ratio - 0.5), eps);
  EXPECT_LT(std::abs(chain.Zref - 48.0), eps);
  const Equivalent reversed = Chain({{&a, -1}}).equivalent();
  EXPECT_LT(std::abs(reversed.ratio - 0.5), eps);
  EXPECT_LT(std::abs(reversed.Zref - 4.0), eps);

  Dipole& d = transformer(network, 2, 1.0 / Complex(0.5, -1));
  const Stamp y = Chain({{&d, 1}}).equivalent().stamp();
  EXPECT_LT(std::abs(y.aa - Complex(0.125, -0.25)), eps);
  EXPECT_LT(std::abs(y.ac - Complex(-0.25, 0.5)), eps);
  EXPECT_LT(std::abs(y.cc - Complex(0.5, -1)), eps);
}

TEST(Branch, SeriesSourcesAddInTheirSense) {
  Network network;
  Dipole& e1 = kinds::DCvoltageSource(network, 10);
  Dipole& e2 = kinds::DCvoltageSource(network, 4);
  EXPECT_EQ(Chain({{&e1, 1}, {&e2, -1}}).equivalent().Eeq, 6.0);

  Dipole& j1 = kinds::DCcurrentSource(network, 1000);
  Dipole& j2 = kinds::DCcurrentSource(network, 1000 + 5e-7);
  const Chain same({{&j1, 1}, {&j2, 1}});
  EXPECT_FALSE(same.equivalent().currentSourcesConflict);
  j2.setJ(1000 + 2e-6);
  EXPECT_TRUE(same.equivalent().currentSourcesConflict);
  EXPECT_TRUE(Chain({{&j1, 1}, {&j1, -1}}).equivalent().currentSourcesConflict);
}

TEST(Branch, OpenIdealAndSeriesSums) {
  Network network;
  Dipole& resistor = kinds::Resistor(network, 3);
  Dipole& reactor = kinds::Impedance(network, {0, 4});
  Dipole& gap = kinds::Resistor(network, INF);
  Dipole& wire = kinds::Resistor(network, 0);
  Dipole& source = kinds::DCcurrentSource(network, 2);
  EXPECT_EQ((Chain({{&resistor, 1}, {&reactor, -1}}).Zeq()), Complex(3, 4));
  EXPECT_TRUE(Chain({{&resistor, 1}, {&gap, 1}}).equivalent().open);
  EXPECT_TRUE(Chain({{&wire, 1}}).equivalent().isIdeal());
  EXPECT_FALSE((Chain({{&wire, 1}, {&source, 1}}).equivalent().isIdeal()));
  EXPECT_FALSE((Chain({{&resistor, 1}, {&source, 1}}).equivalent().open));
  Chain dangling({{&wire, 1}});
  dangling.nodeOut.reset();
  EXPECT_TRUE(dangling.equivalent().open);

  Dipole& c1 = kinds::Capacitor(network, 2e-6);
  Dipole& c2 = kinds::Capacitor(network, 2e-6);
  EXPECT_NEAR((Chain({{&c1, 1}, {&resistor, 1}, {&c2, 1}}).Ceq()), 1e-6, 1e-18);
  c2.C = -2e-6;
  EXPECT_THROW((Chain({{&c1, 1}, {&c2, 1}}).Ceq()), Error);
}

TEST(Branch, ElementsGetCurrentAndVoltage) {
  Network network;
  Dipole& two = kinds::Resistor(network, 2);
  Dipole& three = kinds::Resistor(network, 3);
  const auto solve = [](std::vector<Branch::Link> links, Complex Vin, Complex Vout) {
    const Chain chain(std::move(links));
    const Complex I = chain.equivalent().current(Vin, Vout);
    chain.updateDipoles(I, Vin, Vout);
    return I;
  };
  EXPECT_EQ(solve({{&two, 1}, {&three, -1}}, 10, 0), 2.0);
  EXPECT_EQ(two.U, 4.0);
  EXPECT_EQ(three.I, -2.0);
  EXPECT_EQ(std::arg(three.I), M_PI);  // a reversed real value has the angle π, not -π
  EXPECT_EQ(three.U, -6.0);

  Dipole& source = kinds::DCcurrentSource(network, 2);
  EXPECT_EQ(solve({{&source, 1}, {&two, 1}}, 12, 0), 2.0);
  EXPECT_EQ(source.U, 8.0);

  Dipole& gap = kinds::Resistor(network, INF);
  EXPECT_EQ(solve({{&gap, -1}, {&two, 1}}, 230, 0), 0.0);
  EXPECT_EQ(gap.U, -230.0);
  EXPECT_EQ(two.U, 0.0);

  Dipole& unit = transformer(network, 2, 1);
  EXPECT_EQ(solve({{&unit, 1}}, 100, 40), 5.0);
  EXPECT_EQ(unit.I, 10.0);
  EXPECT_EQ(unit.U, 10.0);
}

}  // namespace
