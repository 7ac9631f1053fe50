#include <gtest/gtest.h>

#include <map>
#include <random>

#include "circuit/returns.h"
#include "circuits.h"

namespace {

constexpr double eps = 1e-9;
const std::string singular =
    "système singulier : boucle de sources de tension idéales, sources de tension en parallèle ou "
    "réseau mal posé";

#define EXPECT_COMPLEX(actual, expected) EXPECT_LT(std::abs((actual) - (expected)), eps) << (actual)

TEST(LinearSolution, SourceFeedsTwoResistors) {
  Network network(0);
  Dipole& source = kinds::DCvoltageSource(network, 10);
  Dipole& inner = kinds::Resistor(network, 5);
  Dipole& r1 = kinds::Resistor(network, 10);
  Dipole& r2 = kinds::Resistor(network, 10);
  join({&source.portOut, &inner.portIn});
  join({&inner.portOut, &r1.portIn, &r2.portOut});
  join({&source.portIn, &r1.portOut, &r2.portIn});
  ASSERT_TRUE(network.potentials());
  EXPECT_COMPLEX(source.I, 1.0);
  EXPECT_COMPLEX(source.U, -10.0);
  EXPECT_COMPLEX(r1.U, 5.0);
  EXPECT_COMPLEX(r2.I, -0.5);
  EXPECT_COMPLEX(inner.portIn.V, 10.0);  // a terminal inside the chain has its potential too
}

// 230 V through a 2:1 transformer of 1 ohm on 10 ohm: 115 V drive 10.4545 A, whichever element is
// drawn first. A meter across any element makes nodes but changes nothing.
TEST(LinearSolution, TransformerInSeriesWithItsSource) {
  for (const char* drawing : {"sTL none", "sTL load", "sTL source", "sTL transformer", "LTs none",
                              "LTs load", "LTs source", "LTs transformer", "TLs none"}) {
    const std::string_view order(drawing, 3);
    const std::string_view meter(drawing + 4);
    Network network;
    std::map<char, Dipole*> drawn;
    for (const char element : order) {
      drawn[element] = element == 's' ? &kinds::ACvoltageSource(network, 230, 50)
                                      : &kinds::Resistor(network, element == 'T' ? 1 : 10);
    }
    Dipole& source = *drawn['s'];
    Dipole& transformer = *drawn['T'];
    transformer.extra["tapRatio"] = 2.0;
    Dipole& load = *drawn['L'];
    join({&source.portOut, &transformer.portIn});
    join({&transformer.portOut, &load.portIn});
    join({&load.portOut, &source.portIn});
    const auto across = [&](Dipole& dipole) {
      Dipole& voltmeter = kinds::Resistor(network, INF);
      dipole.portIn.connect(voltmeter.portIn);
      dipole.portOut.connect(voltmeter.portOut);
    };
    if (meter == "load") across(load);
    if (meter == "source") across(source);
    if (meter == "transformer") across(transformer);
    ASSERT_TRUE(network.potentials());
    EXPECT_COMPLEX(load.U, 1150.0 / 11) << drawing;
    EXPECT_COMPLEX(source.I, 57.5 / 11) << drawing;
    EXPECT_COMPLEX(transformer.I, 115.0 / 11) << drawing;
    EXPECT_COMPLEX(load.portIn.V, 1150.0 / 11) << drawing;
  }
}

// Sources of 230 V or 5.2 A, whichever way each of them is drawn, feed 10 ohm through a
// transformer. The return is their end on the side of the load, in each circuit of a drawing.
TEST(LinearSolution, ReturnOfTransformersWithoutANamedNeutral) {
  enum class Source { voltage, current, two_in_series, behind_a_line };
  Network network;
  std::vector<std::pair<Dipole*, Complex>> loads;
  for (const Source kind :
       {Source::voltage, Source::current, Source::two_in_series, Source::behind_a_line}) {
    for (const bool turned : {false, true}) {
      Dipole& transformer = kinds::Resistor(network, 1);
      Dipole& load = kinds::Resistor(network, 10);
      join({&transformer.portOut, &load.portIn});
      // Joins a source that drives its current from `from` to `to`.
      const auto feed = [&](Dipole& source, Port& from, Port& to) {
        if (turned) source.isCurrentSource() ? source.setJ(-source.J()) : source.setE(-source.E());
        from.connect(turned ? source.portOut : source.portIn);
        to.connect(turned ? source.portIn : source.portOut);
      };
      Port* primary = &transformer.portIn;
      if (kind == Source::behind_a_line) {
        Dipole& line = kinds::Resistor(network, 2);
        primary->connect(line.portOut);
        primary = &line.portIn;
      }
      if (kind == Source::current) {
        feed(kinds::ACcurrentSource(network, 5.2, 50), load.portOut, *primary);
      } else if (kind == Source::two_in_series) {
        Dipole& meter = kinds::Resistor(network, 0);
        feed(kinds::ACvoltageSource(network, 330, 50), load.portOut, meter.portIn);
        feed(kinds::ACvoltageSource(network, -100, 50), meter.portOut, *primary);
      } else {
        feed(kinds::ACvoltageSource(network, 230, 50), load.portOut, *primary);
      }
      transformer.extra["tapRatio"] = 2.0;
      // 115 V behind 1 ohm, and half an ohm more of the line; or twice the current
      loads.emplace_back(&load, kind == Source::current         ? 10.4
                                : kind == Source::behind_a_line ? 115 / 11.5
                                                                : 115.0 / 11);
    }
  }
  ASSERT_TRUE(network.potentials()) << network.errorMessage;
  for (const auto& [load, I] : loads) EXPECT_COMPLEX(load->I, I) << load->number;
}

// Two sources of 230 V feed a third one of 110 V through a transformer: 115 V against 110 V behind
// 0.5 / 4 + 1 + 1 ohm. No load says where the return is, and each source has its own line.
TEST(LinearSolution, ReturnOfSourcesThatFeedEachOther) {
  for (const bool turned : {false, true}) {
    Network network;
    Dipole& transformer = kinds::Resistor(network, 1);
    transformer.extra["tapRatio"] = 2.0;
    std::vector<Port*> common;
    Dipole* last = nullptr;
    for (const double E : {230.0, 230.0, 110.0}) {
      Dipole& source = kinds::ACvoltageSource(network, turned ? -E : E, 50);
      last = &kinds::Resistor(network, 1);
      common.push_back(turned ? &source.portOut : &source.portIn);
      join({turned ? &source.portIn : &source.portOut, &last->portIn});
      join({&last->portOut, E == 110 ? &transformer.portOut : &transformer.portIn});
    }
    for (Port* port : common) port->connect(*common.front());
    ASSERT_TRUE(network.potentials()) << network.errorMessage;
    EXPECT_COMPLEX(last->I, -5 / 2.125) << turned;
  }
}

// 3 A reach a point that nothing but a transformer ties to the neutral: with its load it closes on
// that point and takes (1/2 - 1)^2 / 11 S from it.
TEST(LinearSolution, TransformerTiesItsCircuitToTheNeutral) {
  Network network;
  Dipole& source = kinds::ACcurrentSource(network, 3, 50);
  Dipole& transformer = kinds::Resistor(network, 1);
  transformer.extra["tapRatio"] = 2.0;
  Dipole& load = kinds::Resistor(network, 10);
  join({&source.portOut, &transformer.portIn, &load.portOut});
  join({&transformer.portOut, &load.portIn});
  source.portIn.Id = 1;
  network.networkNeutralPortId = 1;
  ASSERT_TRUE(network.potentials()) << network.errorMessage;
  EXPECT_COMPLEX(source.portOut.V, 3 * 44.0);
  EXPECT_COMPLEX(load.I, -3 * 44.0 / 2 / 11);
}

TEST(LinearSolution, CurrentSourceBehindATransformer) {
  Network network(0);
  Dipole& load = kinds::Resistor(network, 10);
  Dipole& source = kinds::DCcurrentSource(network, 3);
  Dipole& transformer = kinds::Resistor(network, 0);
  transformer.extra["tapRatio"] = 2.0;
  Dipole& other = kinds::Resistor(network, 10);
  network.networkNeutralPortId = 1;
  load.portOut.Id = 1;
  join({&load.portOut, &other.portOut, &source.portIn});
  join({&source.portOut, &transformer.portIn});
  join({&transformer.portOut, &load.portIn, &other.portIn});
  ASSERT_TRUE(network.potentials());
  EXPECT_COMPLEX(load.I, 3.0);
  EXPECT_COMPLEX(load.U, 30.0);
  EXPECT_COMPLEX(source.U, -60.0);
}

TEST(LinearSolution, TransformerOfZeroImpedanceKeepsItsRatio) {
  Network network;
  Dipole& source = kinds::ACvoltageSource(network, 100, 50);
  Dipole& shunt = kinds::Resistor(network, 1);
  Dipole& transformer = kinds::Resistor(network, 0);
  transformer.extra["tapRatio"] = 2.0;
  transformer.extra["phaseShift"] = 90.0;
  Dipole& load = kinds::Resistor(network, 10);
  Dipole& load2 = kinds::Resistor(network, 10);
  join({&source.portIn, &shunt.portOut, &load.portOut, &load2.portOut});
  join({&source.portOut, &shunt.portIn, &transformer.portIn});
  join({&transformer.portOut, &load.portIn, &load2.portIn});
  ASSERT_TRUE(network.potentials());
  EXPECT_COMPLEX(load.U, Complex(0, -50));
  // Power is the same on both sides.
  const Complex entering = source.I - shunt.I;
  EXPECT_COMPLEX(100.0 * std::conj(entering), 500.0);
}

// Whatever is drawn, every element obeys its own law between its terminals, and no current gets
// lost where they meet, except at 0 V: the return of the transformers.
TEST(LinearSolution, RandomCircuitsObeyKirchhoff) {
  std::mt19937 random(3);
  const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
  int solved = 0;
  for (int round = 0; round < 2000; ++round) {
    Network network;
    const int size = 2 + below(12);
    std::vector<Port*> points(1 + below(size), nullptr);
    for (int k = 0; k < size; ++k) {
      Dipole& dipole = below(4) == 0 ? kinds::ACvoltageSource(network, 1 + below(100), 50, below(6))
                                     : kinds::Resistor(network);
      dipole.setImpedance(Complex(1 + below(50), below(100) - 50));
      if (below(3) == 0) dipole.extra["tapRatio"] = 0.5 + below(4);
      if (below(3) == 0) dipole.extra["phaseShift"] = 30.0 * below(12);
      for (Port* port : {&dipole.portIn, &dipole.portOut}) {
        Port*& point = points[below(static_cast<int>(points.size()))];
        point ? point->connect(*port) : void(point = port);
      }
    }
    if (!network.potentials()) continue;
    ++solved;
    for (const Dipole* dipole : network.networkComponents) {
      const auto joined = [&](const Port& port) { return network.portsAt(port).size() > 1; };
      if (!joined(dipole->portIn) && !joined(dipole->portOut)) continue;  // all its values are 0
      const Complex U = dipole->portIn.V / dipole_ratio(*dipole) - dipole->portOut.V;
      const Complex E = dipole->isVoltageSource() ? dipole->Ephasor() : 0;
      ASSERT_LT(std::abs(U - dipole->U), 1e-6) << "round " << round;
      ASSERT_LT(std::abs(U + E - dipole->Z() * dipole->I), 1e-6) << "round " << round;
      Complex leaving;
      for (const Port* port : network.portsAt(dipole->portIn)) {
        const Dipole& other = port->owner();
        leaving += port == &other.portIn ? other.I / std::conj(dipole_ratio(other)) : -other.I;
      }
      if (std::abs(dipole->portIn.V) > 1e-6) {
        ASSERT_LT(std::abs(leaving), 1e-6) << "round " << round;
      }
    }
  }
  EXPECT_GT(solved, 1900);
}

TEST(LinearSolution, IslandsFloatOnTheirLowestNode) {
  Network network(0);
  Dipole& source = kinds::DCcurrentSource(network, 2);
  Dipole& a = kinds::Resistor(network, 1);
  Dipole& b = kinds::Resistor(network, 1);
  Dipole& c = kinds::Resistor(network, 1);
  Dipole& d = kinds::Resistor(network, 1);
  join({&source.portIn, &a.portIn, &b.portIn});
  join({&a.portOut, &b.portOut, &kinds::Resistor(network, INF).portIn});
  join({&source.portOut, &c.portIn, &d.portIn});
  join({&c.portOut, &d.portOut, &kinds::Resistor(network, INF).portIn});
  ASSERT_TRUE(network.potentials());
  EXPECT_COMPLEX(source.I, 2.0);
  EXPECT_COMPLEX(source.portIn.V, 0.0);
  EXPECT_COMPLEX(source.portOut.V, 0.0);
}

TEST(LinearSolution, NothingToSolve) {
  Network empty;
  EXPECT_TRUE(empty.potentials());
  Network network;
  Dipole& isolated = kinds::Resistor(network, 1);
  isolated.I = isolated.U = 5;
  EXPECT_TRUE(network.potentials());
  EXPECT_EQ(isolated.I, 0.0);
  EXPECT_EQ(isolated.U, 0.0);
}

TEST(LinearSolution, ZeroImpedanceLoopWithoutSourceCarriesNothing) {
  Network network;
  Dipole& loop = kinds::Resistor(network, 0);
  join({&loop.portIn, &loop.portOut});
  EXPECT_TRUE(network.potentials());
  EXPECT_EQ(loop.I, 0.0);
}

TEST(LinearSolution, SaysWhatIsWrongWithTheCircuit) {
  struct Case {
    std::string message;
    std::function<void(Network&)> draw;
  };
  const auto ring = [](Dipole& a, Dipole& b) {
    join({&a.portOut, &b.portIn});
    join({&b.portOut, &a.portIn});
  };
  const Case cases[] = {
      {"sources de courant différentes en série (branche J1)",
       [&](Network& n) {
         Dipole& first = kinds::DCcurrentSource(n, 1, "J1");
         ring(first, kinds::DCcurrentSource(n, 2));
       }},
      {"source de tension court-circuitée (Resistor 0)",
       [&](Network& n) { ring(kinds::DCvoltageSource(n, 1), kinds::Resistor(n, 0)); }},
      {singular,  // ideal sources in parallel
       [](Network& n) {
         Dipole& a = kinds::DCvoltageSource(n, 1);
         Dipole& b = kinds::DCvoltageSource(n, 1);
         Dipole& c = kinds::Resistor(n, 1);
         join({&a.portIn, &b.portIn, &c.portIn});
         join({&a.portOut, &b.portOut, &c.portOut});
       }},
      {"valeur inutilisable pour le calcul (R1)",
       [&](Network& n) {
         ring(kinds::DCvoltageSource(n, 1), kinds::Resistor(n, std::nan(""), "R1"));
       }},
      {"valeur inutilisable pour le calcul (G)",
       [&](Network& n) { ring(kinds::DCvoltageSource(n, INF, "G"), kinds::Resistor(n, 1)); }},
      {"résultat hors limites (G)",
       [&](Network& n) {
         ring(kinds::DCvoltageSource(n, 1e300, "G"), kinds::Resistor(n, 1e-9, "G"));
       }},
  };
  for (const Case& c : cases) {
    Network network;
    c.draw(network);
    EXPECT_FALSE(network.potentials());
    EXPECT_EQ(network.errorMessage, c.message);
  }
}

// A source of 5 A into a resistor, which a switch or a second source joins to the neutral.
TEST(CurrentSources, NeedAWayBack) {
  for (const auto& [what, drained, closes] : {std::tuple("switch closed", 0., true),
                                              {"switch open", 0., false},
                                              {"drained", 5., true},
                                              {"drained of less", 3., false}}) {
    Network network;
    Dipole& source = kinds::DCcurrentSource(network, 5);
    Dipole& drain = kinds::DCcurrentSource(network, drained);
    Dipole& load = kinds::Resistor(network, 2);
    Dipole& breaker = kinds::Resistor(network, drained == 0 && closes ? 0 : INF);
    join({&source.portIn, &drain.portOut, &breaker.portOut});
    join({&source.portOut, &load.portIn});
    join({&load.portOut, &breaker.portIn, &drain.portIn});
    network.f = 0;
    ASSERT_TRUE(network.potentials());
    EXPECT_EQ(sources_without_return(network).empty(), closes) << what;
  }
}

// From the neutral into the first side of a transformer, and on to its second side: what the two
// currents differ by flows back through it.
TEST(CurrentSources, FindTheirWayThroughATransformer) {
  for (const bool closes : {true, false}) {
    Network network;
    Dipole& source = kinds::ACcurrentSource(network, 1);
    Dipole& transformer = kinds::Impedance(network, {0, 1});
    transformer.extra["tapRatio"] = 2.0;
    Dipole& load = kinds::Resistor(network, closes ? 10 : INF);
    join({&source.portOut, &transformer.portIn, &load.portIn});
    join({&transformer.portOut, &load.portOut});
    source.portIn.Id = 1;
    network.networkNeutralPortId = 1;
    ASSERT_TRUE(network.potentials());
    EXPECT_EQ(sources_without_return(network).empty(), closes);
    EXPECT_NEAR(std::abs(load.I), closes ? 2 : 0, 1e-9);  // 1 A = I - I / 2
  }
}

}  // namespace
