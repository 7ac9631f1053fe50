#include "server/answer.h"

#include <gtest/gtest.h>

#include "circuit/kinds.h"

namespace {

bool contains(const std::string& text, const std::string& part) {
  return text.find(part) != std::string::npos;
}

TEST(Answer, PutsTheErrorAndTheWarningsIntoTheMessage) {
  struct Case {
    std::string error, network_error;
    std::vector<std::string> warnings;
    std::string start;
  };
  const Case cases[] = {
      {"", "", {}, "<status>ok</status>\n<message></message>\n"},
      {"", "", {"a", "b"}, "<status>ok</status>\n<message>a ; b</message>\n"},
      {"x", "", {"a"}, "<status>error</status>\n<message>x ; a</message>\n"},
      {"", "y", {}, "<status>error</status>\n<message>y</message>\n"},
      {"x", "y", {}, "<status>error</status>\n<message>x</message>\n"},
      {"a < b & c", "", {}, "<status>error</status>\n<message>a &lt; b &amp; c</message>\n"},
      {"x\nend\n", "", {}, "<status>error</status>\n<message>x end </message>\n"},
  };
  for (const Case& c : cases) {
    Network network;
    network.errorMessage = c.network_error;
    network.warnings = c.warnings;
    EXPECT_EQ(build_response(network, {.error = c.error}), c.start + "end\n");
  }
}

TEST(Answer, HoldsNoResultsButBusValuesWhenTheCalculationFailed) {
  Network network;
  network.errorMessage = "x";
  Dipole& bus = kinds::PQbus(network, {.V = 20, .Pload = NAN});
  bus.Id = 4;
  bus.I = bus.U = 5;
  bus.out_tags["tag"] = 1;
  bus.sc = std::make_unique<FaultValues>();
  const std::string answer = build_response(
      network, {.sc = ShortCircuitResult{}, .sections = "<more></more>\n", .shows_buses = true});
  EXPECT_EQ(answer,
            "<status>error</status>\n<message>x</message>\n<PQbus4>\n"
            "<I>0.0</I>\n<phaseI>0.0</phaseI>\n<U>0.0</U>\n<phaseU>0.0</phaseU>\n"
            "<V>20.0</V>\n<phase>0.0</phase>\n<Pgen>0.0</Pgen>\n<Qgen>0.0</Qgen>\n"
            "<Pload>0.0</Pload>\n<Qload>0.0</Qload>\n</PQbus4>\nend\n");
}

TEST(Answer, StaysReadableWhateverTheTypeOfAnElement) {
  const std::pair<const char*, const char*> cases[] = {
      {"Switch", "Switch7"},
      {"Éolienne", "Éolienne7"},
      {"", "_7"},
      {"Éclairage ×2", "Éclairage__27"},
      {"2-port", "_2-port7"},
      {"a:b", "a_b7"},
      {"x></x>\nend\n", "x___x__end_7"},
  };
  for (const auto& [type, block] : cases) {
    Network network;
    network.add(type).Id = 7;
    const std::string answer = build_response(network);
    EXPECT_TRUE(contains(answer, "\n<" + std::string(block) + ">\n<I>")) << answer;
    EXPECT_TRUE(contains(answer, "\n</" + std::string(block) + ">\nend\n")) << answer;
  }
}

TEST(Answer, WritesTheFaultAsASection) {
  ShortCircuitResult sc;
  sc.type = "1ph";
  sc.phase = "a";
  sc.fault_port = 12;
  sc.c = 1.1;
  sc.Un = 20000;
  sc.E = 12701.7;
  sc.Ik = 1000;
  sc.ip = INFINITY;
  sc.kappa = 1.8;
  sc.Sk = 3.5e7;
  sc.Z1 = {0.5, 2};
  sc.Z2 = {0.5, 2};
  sc.Z0 = {INF, 0};
  sc.Ia = {0, 1000};
  sc.Ib = 5e-7;  // below 1e-9 of Ik
  sc.I[0] = -1;
  sc.all = {{"3ph", 2000}, {"1ph", 1000}};
  const std::string start =
      "<status>ok</status>\n<message></message>\n<shortCircuit>\n"
      "<sc-type>1ph</sc-type>\n<sc-phase>a</sc-phase>\n<sc-fault-port-Id>12</sc-fault-port-Id>\n"
      "<sc-c>1.1</sc-c>\n<sc-Un>20000.0</sc-Un>\n<sc-E>12701.7</sc-E>\n<sc-Ik>1000.0</sc-Ik>\n"
      "<sc-ip>0.0</sc-ip>\n<sc-kappa>1.8</sc-kappa>\n<sc-Sk>35000000.0</sc-Sk>\n";
  const std::string phasors =
      "<sc-Z1>[0.5, 2.0]</sc-Z1>\n<sc-Z2>[0.5, 2.0]</sc-Z2>\n<sc-Z0>inf</sc-Z0>\n"
      "<sc-Ia>1000.0</sc-Ia><sc-phaseIa>1.5707963267948966</sc-phaseIa>\n"
      "<sc-Ib>0.0</sc-Ib><sc-phaseIb>0.0</sc-phaseIb>\n"
      "<sc-Ic>0.0</sc-Ic><sc-phaseIc>0.0</sc-phaseIc>\n"
      "<sc-IE>0.0</sc-IE><sc-phaseIE>0.0</sc-phaseIE>\n"
      "<sc-I0>1.0</sc-I0><sc-phaseI0>3.141592653589793</sc-phaseI0>\n"
      "<sc-I1>0.0</sc-I1><sc-phaseI1>0.0</sc-phaseI1>\n"
      "<sc-I2>0.0</sc-I2><sc-phaseI2>0.0</sc-phaseI2>\n"
      "<sc-Ik-3ph>2000.0</sc-Ik-3ph>\n<sc-Ik-1ph>1000.0</sc-Ik-1ph>\n</shortCircuit>\n";
  EXPECT_EQ(build_response(Network(), {.sc = sc, .sections = "<protection>\n</protection>\n"}),
            start + phasors + "<protection>\n</protection>\nend\n");

  sc.Ib_break = 900;
  sc.Ik_steady = 800;
  sc.Ik_PF = 26;
  sc.converters = {{"PV1", 12.5, {}}, {"a<b", 13.5, 2.0}};
  EXPECT_EQ(build_response(Network(), {.sc = sc}),
            start +
                "<sc-Ibreak>900.0</sc-Ibreak>\n<sc-Ik-steady>800.0</sc-Ik-steady>\n"
                "<sc-IkPF>26.0</sc-IkPF>\n<sc-converters>2</sc-converters>\n"
                "<sc-converter-list>PV1 12 A, a&lt;b 14 A</sc-converter-list>\n" +
                phasors + "end\n");
}

TEST(Answer, GivesAnElementItsPhasorsDuringTheFault) {
  Network network;
  Dipole& line = kinds::Resistor(network);
  line.Id = 1;
  line.sc = std::make_unique<FaultValues>();
  line.sc->I = {1000, 5e-7, Complex(0, 2)};
  line.sc->U = {3, 5e-7, 0};
  line.sc->Iseq = {5e-7, 500, -500};
  line.out_tags["prot-t"] = 0.25;
  EXPECT_TRUE(contains(build_response(network),
                       "<phaseU>0.0</phaseU>\n"
                       "<Ia>1000.0</Ia><phaseIa>0.0</phaseIa>\n<Ua>3.0</Ua><phaseUa>0.0</phaseUa>\n"
                       "<Ib>0.0</Ib><phaseIb>0.0</phaseIb>\n<Ub>5e-07</Ub><phaseUb>0.0</phaseUb>\n"
                       "<Ic>2.0</Ic><phaseIc>1.5707963267948966</phaseIc>\n"
                       "<Uc>0.0</Uc><phaseUc>0.0</phaseUc>\n"
                       "<I0>0.0</I0><phaseI0>0.0</phaseI0>\n<I1>500.0</I1><phaseI1>0.0</phaseI1>\n"
                       "<I2>500.0</I2><phaseI2>3.141592653589793</phaseI2>\n"
                       "<prot-t>0.25</prot-t>\n</Resistor1>\nend\n"));
}

}  // namespace
