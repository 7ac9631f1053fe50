#include "base/error.h"
#include "feeder.h"

namespace {

using Texts = std::vector<std::string>;

struct Coordination : Feeder {
  Dipole& relay(const std::string& name, double t) {
    return breaker(
        name, {0, 1000, 0},
        {{"protType", "oc"}, {"ocIs", 100.0}, {"ocCurve", "DT"}, {"ocTms", t}, {"brkTime", 0.0}});
  }
};

TEST_F(Coordination, EveryTripIsComparedWithTheFirst) {
  relay("A", 0.5);
  relay("B", 0.4);
  relay("C", 0.1);
  relay("D", 0.35);
  relay("E", 0.1);
  const auto result = evaluate();
  EXPECT_EQ(result.first, 2u);
  EXPECT_EQ(result.warnings,
            (Texts{"sélectivité : E déclenche à 0.100 s, moins de 0.30 s après C (0.100 s)",
                   "sélectivité : D déclenche à 0.350 s, moins de 0.30 s après C (0.100 s)"}));
  EXPECT_TRUE(evaluate(0).warnings.empty());
}

// Rounding in the currents moves the times of equal relays a little.
TEST_F(Coordination, OfDevicesThatTripTogetherTheFirstDrawnIsFirst) {
  relay("A", 0.5);
  relay("B", 0.1 + 2e-12);
  relay("C", 0.1 + 1e-12);
  relay("D", 0.1);
  EXPECT_EQ(evaluate().first, 1u);
}

// Such a device would trip before the fault.
TEST_F(Coordination, RefusesNegativeTimes) {
  const std::pair<const char*, Data> cases[] = {
      {"ocTms", {{"protType", "oc"}, {"ocIs", 100.0}}},
      {"ocT2", {{"protType", "oc"}, {"ocIs", 100.0}, {"ocI2", 500.0}}},
      {"brkTime", {{"protType", "oc"}}},
      {"lsiTr", {{"protType", "lsi"}}}};
  for (const auto& [key, data] : cases) {
    Dipole& dipole = breaker("Q", {0, 1000, 0}, data);
    dipole.extra[key] = -0.5;
    try {
      evaluate();
      ADD_FAILURE() << key;
    } catch (const Error& error) {
      EXPECT_EQ(error.what(),
                "protection Q : " + std::string(key) + " ne peut pas être négatif (-0.5)");
    }
    dipole.extra[key] = 0.5;
    EXPECT_NO_THROW(evaluate());
  }
}

TEST_F(Coordination, FaultThatNobodyClears) {
  relay("A", 0.1);
  values.front() = {};
  breaker("B", {0, 1000, 0}, {{"protType", " oc"}});
  const auto result = evaluate();
  EXPECT_FALSE(result.first);
  EXPECT_EQ(result.warnings,
            Texts{"protections : aucun organe ne déclenche pour ce défaut (défaut non éliminé)"});
  EXPECT_EQ(result.devices[1].kind, " oc");
}

TEST_F(Coordination, OnlySwitchesWithAFunctionAreDevices) {
  breaker("A", {}, {});
  breaker("B", {}, {{"protType", "NONE"}});
  breaker("C", {}, {{"protType", ""}});
  element("Resistor", "D", {}, {{"protType", "oc"}, {"swKind", "fuse"}});
  EXPECT_FALSE(protection::evaluate(network, fault, values));
}

// Switches that share a name, or have none, keep their own tags and curves.
TEST_F(Coordination, NamesDoNotMatter) {
  Dipole& slow = relay("Q", 0.8);
  Dipole& fast = relay("Q", 0.2);
  Dipole& still = relay("", 0.1);
  still.extra["ocIs"] = 5000.0;
  const auto result = evaluate();
  protection::write_tags(result);
  const auto tags = [](double t, double first) {
    return OrderedMap<std::string, Value>{{"prot-t", t}, {"prot-i", 1000.0}, {"prot-first", first}};
  };
  for (const auto& [dipole, expected] :
       {std::pair{&slow, tags(0.8, 0)}, {&fast, tags(0.2, 1)}, {&still, tags(-1, 0)}}) {
    EXPECT_EQ(dipole->out_tags.at("prot-t"), expected.at("prot-t"));
    EXPECT_NEAR(dipole->out_tags.at("prot-i").number().value(), 1000, 1e-9);
    EXPECT_EQ(dipole->out_tags.at("prot-first"), expected.at("prot-first"));
  }
  EXPECT_EQ(result.devices[0].curve.at(0).t, 0.8);
  EXPECT_EQ(result.devices[1].curve.at(0).t, 0.2);
  EXPECT_EQ(result.devices[2].name, "S3");
}

TEST_F(Coordination, SectionOfTheAnswer) {
  protection::Result result{.margin = 0.3};
  const auto add = [&](const std::string& name, const std::string& kind) -> protection::Device& {
    auto& device = result.devices.emplace_back(breaker(name, {}, {{"protType", kind}}));
    return device;
  };
  auto& relay = add("Q<1>", "oc");
  relay.I = 2400;
  relay.trip(0.07, "51");
  relay.ct = {.ipn = 400, .isn = 5, .alf = 20};
  relay.Isec = 30;
  relay.curve = {{100, 0.5}, {1234567, 1e-5}};
  auto& distance = add("Q2", "distance");
  distance.Z = {1.5, 4.25};
  distance.Zsec = {0.5, 1};
  auto& differential = add("Q3", "tdiff");
  differential.Idiff = 1;
  differential.Ibias = 2;
  differential.Ithr = 3;
  differential.internal = true;
  auto& line = add("Q4", "diff");
  line.Idiff = 7;
  auto& earth = add("Q5", "dir0&");
  earth.V0 = 20;
  earth.P0 = 1;
  earth.Q0 = -1;
  result.first = 0;
  const std::string still = "<i>0.0</i><i0>0.0</i0><t>-1.0</t><info></info>";
  EXPECT_EQ(protection::section(result, 2500),
            "<protection>\n<prot-margin>0.3</prot-margin>\n<prot-first>Q&lt;1&gt;</prot-first>\n"
            "<prot-t-first>0.12000000000000001</prot-t-first>\n<prot-ik>2500.0</prot-ik>\n"
            "<prot-device><name>Q&lt;1&gt;</name><kind>oc</kind><i>2400.0</i><i0>0.0</i0>"
            "<t>0.12000000000000001</t><info>51</info><isec>30.0</isec><alf>20.0</alf><sat>0</sat>"
            "<curve>100,0.5;1.23457e+06,1e-05</curve></prot-device>\n"
            "<prot-device><name>Q2</name><kind>distance</kind>" +
                still +
                "<z>[1.5, 4.25]</z><zsec>[0.5, 1.0]</zsec></prot-device>\n"
                "<prot-device><name>Q3</name><kind>tdiff</kind>" +
                still +
                "<idiff>1.0</idiff><ibias>2.0</ibias><ithr>3.0</ithr><internal>1</internal>"
                "</prot-device>\n"
                "<prot-device><name>Q4</name><kind>diff</kind>" +
                still +
                "<idiff>7.0</idiff></prot-device>\n"
                "<prot-device><name>Q5</name><kind>dir0&amp;</kind>" +
                still + "<v0pct>20.0</v0pct><p0>1.0</p0><q0>-1.0</q0></prot-device>\n" +
                "</protection>\n");
  result.first.reset();
  EXPECT_NE(protection::section(result, 0).find(
                "<prot-first></prot-first>\n<prot-t-first>-1.0</prot-t-first>"),
            std::string::npos);
}

}  // namespace
