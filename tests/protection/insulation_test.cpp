#include "protection/insulation.h"

#include "feeder.h"
#include "shortcircuit/fault.h"

namespace {

/// A 20 kV network with a fault from phase a to earth that lifts phases b and c to 1.3 E.
struct Insulation : Feeder {
  const double k = 1.3;

  Insulation() {
    network.Ubase = 20;
    fault.type = "1ph";
    fault.I = {1, 0, 0};
  }

  Dipole& arrester(const std::string& name, const Data& data = {}) {
    Dipole& dipole = element("PQbus", name, {}, data);
    dipole.equipment = Equipment::arrester;
    network.networkNeutralPortId = 1;  // they are drawn from the neutral
    dipole.portIn.connect(network.networkComponents.front()->portIn);
    // |a² E + V0| = k E
    const double V0 = (0.5 - std::sqrt(k * k - 0.75)) * fault.E;
    set(fault.port_v[0], dipole.portOut, -V0);
    return dipole;
  }

  insulation::Result evaluate() {
    network.findNodes();
    return insulation::evaluate(network, fault).value();
  }
};

TEST_F(Insulation, EachCheckWarns) {
  Dipole& good = arrester("P1", {{"arrUc", 24 / std::sqrt(3)},
                                 {"arrUr", 18.1},
                                 {"arrUpl", 80.0},
                                 {"arrDist", 3.0},
                                 {"arrLIWV", 125.0},
                                 {"arrUps", 100.0},
                                 {"arrSIWV", 115.0}});
  good.out_tags["before"] = 1.0;
  arrester("", {{"arrUm", 17.5},
                {"arrUc", 10.0},
                {"arrUr", 10.0},
                {"arrTovT", 1.1},
                {"arrUpl", 80.0},
                {"arrDist", 15.0},
                {"arrLIWV", 125.0},
                {"arrUps", 100.0},
                {"arrSIWV", 110.0}});
  const auto result = evaluate();
  const auto& passed = result.arresters[0];
  EXPECT_TRUE(passed.ok);
  EXPECT_NEAR(passed.k.value(), 1.3, 1e-9);
  EXPECT_NEAR(passed.tov.value(), 1.3 * 24 / std::sqrt(3), 1e-9);
  EXPECT_NEAR(passed.ueq, 80 + 2 * 1000 * 3.0 / 300, 1e-9);
  EXPECT_NEAR(passed.m_li.value(), 1.25, 1e-9);
  EXPECT_FALSE(result.arresters[1].ok);
  EXPECT_EQ(result.warnings,
            (std::vector<std::string>{
                "parafoudre PF2 : Uc = 10.00 kV < Um/√3 = 10.10 kV (tension de service continue "
                "insuffisante)",
                "parafoudre PF2 : surtension temporaire 13.13 kV (k = 1.30) > T·Ur = 11.00 kV : "
                "surcharge thermique ; choisir Ur ≥ 11.94 kV",
                "parafoudre PF2 : marge aux chocs de foudre 0.69 < 1,2 (LIWV 125 kV, Ueq 180 kV) : "
                "rapprocher le parafoudre ou baisser Upl",
                "parafoudre PF2 : marge aux chocs de manœuvre 1.10 < 1,15"}));
  const char* tags[] = {"before", "arr-k", "arr-tov", "arr-ueq", "arr-mli", "arr-ok"};
  ASSERT_EQ(good.out_tags.size(), std::size(tags));
  EXPECT_TRUE(std::equal(std::begin(tags), std::end(tags), good.out_tags.begin(),
                         [](const char* tag, const auto& entry) { return tag == entry.first; }));
  EXPECT_EQ(good.out_tags.at("arr-ok"), Value(1.0));
}

// Only for a short time does the arrester stand more than its rated voltage.
TEST_F(Insulation, ShortOvervoltagesMayExceedTheRatedVoltage) {
  arrester("P1", {{"arrUr", 17.0}});  // the fault brings 1.3 * 24 / sqrt(3) = 18.01 kV
  arrester("P2", {{"arrUr", 17.0}, {"arrTovT", 1.07}});
  const auto arresters = evaluate().arresters;
  EXPECT_FALSE(arresters[0].ok);
  EXPECT_TRUE(arresters[1].ok);
}

TEST_F(Insulation, FactorCountsFromTheVoltageBeforeTheFaultAtTheArrester) {
  arrester("behind a transformer");
  const Port& port = network.networkComponents[0]->portOut;
  for (auto* potentials : {&fault.port_rest, &fault.port_E}) {
    set(*potentials, port, std::polar(5 * fault.E, 0.5));
  }
  set(fault.port_v[0], port, 0);
  EXPECT_NEAR(evaluate().arresters[0].k.value(), 1, 1e-9);
}

TEST_F(Insulation, ConvertersRaiseTheVoltageBeforeTheFaultToo) {
  arrester("near an inverter");
  const Port& port = network.networkComponents[0]->portOut;
  set(fault.port_E, port, 1.2 * fault.E);
  set(fault.port_v[0], port, 0);
  EXPECT_NEAR(evaluate().arresters[0].k.value(), 1, 1e-9);
}

TEST_F(Insulation, IsolatedNeutralLiftsTheHealthyPhases) {
  const std::string isolated =
      "parafoudres : aucun chemin homopolaire (neutre isolé, capacités non modélisées) : "
      "facteur de défaut à la terre pris égal à √3";
  arrester("P1");
  arrester("P2");
  Dipole& apart = arrester("behind a transformer that keeps the zero sequence out");
  set(fault.port_v[0], apart.portOut, 0);
  fault.Z0 = Z_OPEN;
  for (const char* type : {"1ph", "2ph_to_ground"}) {
    fault.type = type;
    const auto result = evaluate();
    EXPECT_EQ(result.warnings, std::vector<std::string>{isolated});
    EXPECT_NEAR(result.arresters[1].k.value(), std::sqrt(3), 1e-12);
    EXPECT_NEAR(result.arresters[2].k.value(), 1, 1e-12);
  }
  fault.type = "2ph_isolated";
  EXPECT_TRUE(evaluate().warnings.empty());
}

TEST_F(Insulation, WithoutHealthyPhaseThereIsNoFactor) {
  Dipole& dipole = arrester("a<b>&", {{"arrUr", 1.0}});
  fault.type = "3ph";
  const auto result = evaluate();
  EXPECT_TRUE(result.arresters[0].ok);
  EXPECT_EQ(dipole.out_tags.at("arr-k"), Value(-1.0));
  EXPECT_EQ(dipole.out_tags.at("arr-tov"), Value(-1.0));
  EXPECT_EQ(insulation::section(result),
            "<insulation>\n<arrester><name>ab&gt;&amp;</name><k>nan</k><tov>nan</tov><ueq>0.0</ueq>"
            "<mli>-1.0</mli><ok>1</ok></arrester>\n</insulation>\n");
}

TEST(SurgeCounter, LeavesTheArresterWhereItStands) {
  Drawing drawing;
  drawing.header("grid-voltage", "20000");
  drawing.add("SlackBus", element("Xd", "2") + element("X0", "6"), "A", "N");
  for (const auto& [from, to] : {std::pair("A", "N"), std::pair("A", "C"), std::pair("C", "A")}) {
    drawing.add("PQbus", element("derType", "arrester"), from, to);
  }
  drawing.add("Amperemeter", "", "N", "C");
  ComputedFault fault(drawing, "1ph", drawing.port_on("A"));
  const auto insulation = insulation::evaluate(fault.network, fault.result);
  for (const auto& arrester : insulation->arresters) {
    EXPECT_NEAR(arrester.k.value(), 1.2490, 1e-4) << arrester.name;  // |a² - 0.4|
  }
}

TEST_F(Insulation, NoArresterNoResult) {
  element("PQbus", "load", {});
  network.findNodes();
  EXPECT_FALSE(insulation::evaluate(network, fault));
}

}  // namespace
