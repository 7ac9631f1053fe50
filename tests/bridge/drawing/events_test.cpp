#include "bridge/drawing/events.h"

#include <gtest/gtest.h>

#include "base/texts.h"
#include "bridge/drawn.h"

namespace {

// The grid, two lines side by side and a generator; the events come from the request.
struct Disturbed {
  explicit Disturbed(const std::string& events)
      : drawn(drawing(events)), rms(build_rms(drawn.network, drawn.request)) {}

  static std::string drawing(const std::string& events) {
    Drawing drawing;
    drawing.add("SlackBus", element("name", "réseau") + element("V", "20"), "1", "N");
    drawing.add("Impedance", element("name", "L1") + element("R_X", "[0, 8]"), "1", "2");
    drawing.add("Impedance", element("name", "L2") + element("R_X", "[0, 8]"), "2", "1");
    drawing.add("PVbus", element("name", "groupe") + element("Pgen", "5"), "2", "N");
    drawing.add("PQbus", element("Pload", "10"), "2", "N");
    drawing.add("PVbus", element("name", "moteur") + element("Pgen", "-1"), "2", "N");
    drawing.add("PVbus", element("name", "soleil") + element("derType", "pv"), "2", "N");
    return events + drawing.text();
  }

  std::vector<der::rms::Event> events() { return read_events(drawn.request, rms); }

  Drawn drawn;
  RMSCase rms;
};

TEST(DrawnEvents, AreLabelledForTheirReader) {
  Disturbed one(R"(
    <event type="fault" bus="4" t-on="1" t-off="9" z="0.5 + 1j"><t_off> 1.1 </t_off></event>
    <event><type>load_step</type><bus>groupe</bus><dp>5</dp><t>2</t></event>
    <event type="line_trip" line="L1" t="3"/>
    <event type="set" device="groupe" attr="pref" value="0.5" t="4"/>
    <event type="p_avail" device="soleil" value="0.2" t="5"/>)");
  const std::pair<double, const char*> expected[] = {
      {1, "défaut triphasé sur groupe (Zf = 0.5 + 1j pu)"},
      {1.1, "élimination du défaut sur groupe"},
      {2, "échelon de charge sur groupe : 5 MW, 0 Mvar"},
      {3, "ouverture de la ligne 0"},
      {4, "groupe.pref = 0.5"},
      {5, "puissance disponible de soleil : 0.2 pu"},
  };
  const std::vector<der::rms::Event> events = one.events();
  ASSERT_EQ(events.size(), std::size(expected));
  for (std::size_t k = 0; k < events.size(); ++k) {
    EXPECT_EQ(events[k].t, expected[k].first);
    EXPECT_EQ(events[k].label, expected[k].second);
  }
  EXPECT_TRUE(one.drawn.network.warnings.empty());
}

TEST(DrawnEvents, NameWhatDoesNotDoWhatItSeemsTo) {
  const std::string fault = "défaut triphasé sur groupe (Zf = 0 pu) : ";
  const std::pair<const char*, std::string> cases[] = {
      {"type='fault' bus='groupe' t-on='1' t-off='0.1'",
       fault + "t_off avant t_on, le défaut dure jusqu'à la fin"},
      {"type='fault' bus='groupe' t-on='1' t-off='1'", fault + "t_off égal à t_on, sans effet"},
      {"type='fault' bus='groupe' t-on='1' t-off='9'", ""},
      {"type='line_trip' line='L1' t='9'",
       "ouverture de la ligne 0 : après la fin de la simulation, sans effet"},
      {"type='set' device='groupe' attr='Pgen' value='1' t='1'",
       "évènement sans effet sur groupe : Pgen"},
      {"type='set' device='groupe' attr='vref' value='1' t='1'",  // without an exciter
       "évènement sans effet sur groupe : vref"},
      {"type='set' device='moteur' attr='pref' value='0' t='1'",  // without a governor
       "évènement sans effet sur moteur : pref"},
      {"type='p_avail' device='groupe' value='0.2' t='1'",
       "évènement sans effet sur groupe : p_avail"},
  };
  for (const auto& [event, warning] : cases) {
    Disturbed one("<event " + std::string(event) + "/>");
    read_events(one.drawn.request, one.rms, 5);
    EXPECT_EQ(texts::join(one.drawn.network.warnings, " ; "), warning) << event;
  }
}

// Values may be words where the parameter takes one.
TEST(DrawnEvents, ChangeTheModeOfABattery) {
  using der::rms::GridForming;
  const std::string battery = element("derType", "bess") + element("Sn", "5");
  Drawing drawing;
  drawing.add("SlackBus", element("V", "20"), "1", "N");
  drawing.add("Impedance", element("R_X", "[0, 8]"), "1", "2");
  drawing.add("PVbus", element("name", "batterie") + battery, "2", "N");
  Drawn drawn(R"(
      <event type="set" device="batterie" attr="mode" value="VSM" t="1"/>
      <event type="set" device="batterie" attr="imax" value="null" t="1"/>
      <event type="set" device="batterie" attr="mode" value="drop" t="1"/>)" +
              drawing.text());
  RMSCase rms = build_rms(drawn.network, drawn.request);
  const auto events = read_events(drawn.request, rms);
  const GridForming& inverter = rms.sim.devices.of<GridForming>()[0];
  EXPECT_EQ(inverter.mode, GridForming::Mode::droop);
  events[0].action(rms.sim);
  EXPECT_EQ(inverter.mode, GridForming::Mode::vsm);
  events[1].action(rms.sim);
  EXPECT_FALSE(inverter.imax);
  EXPECT_EQ(drawn.network.warnings,
            std::vector<std::string>{"évènement set : mode = \"drop\" inconnu (valeurs possibles : "
                                     "droop, vsm)"});
}

TEST(DrawnEvents, NameParametersThatNothingReads) {
  Disturbed one(R"(<event type="fault" bus="4" t-on="1" t-off="2" zf="0.5"/>)");
  one.events();
  EXPECT_EQ(
      one.drawn.network.warnings,
      std::vector<std::string>{"évènement fault : attribut = \"zf\" inconnu (valeurs possibles "
                               ": type, z, bus, t_on, t_off)"});
}

TEST(DrawnEvents, OpenOneOfTheLinesSideBySideOrAll) {
  Disturbed one(R"(
    <event type="line_trip" line="L1" t="1"/>
    <event type="line_trip" line="L1" t="2"/>
    <event type="line_trip" line="L2" t="3"/>)");
  der::rms::RLine& line = one.rms.sim.net.lines[0];
  const auto events = one.events();
  EXPECT_NEAR(line.x, 1, 1e-12);  // 4 ohm of 4
  for (int k = 0; k < 2; ++k) {
    events[k].action(one.rms.sim);
    EXPECT_NEAR(line.x, 2, 1e-12);
    EXPECT_TRUE(line.in_service);
  }
  events[2].action(one.rms.sim);
  EXPECT_FALSE(line.in_service);

  Disturbed both(R"(<event type="line_trip" line="L2+L1" t="1"/>)");
  both.events()[0].action(both.rms.sim);
  EXPECT_FALSE(both.rms.sim.net.lines[0].in_service);
}

TEST(DrawnEvents, CloseTheLinesThatTheyName) {
  Disturbed one(R"(
    <event type="line_trip" line="L1" t="1"/>
    <event type="line_close" line="L1" t="2"/>
    <event type="line_trip" line="L1" t="3"/>
    <event type="line_trip" line="L2" t="4"/>
    <event type="line_close" line="L2" t="5"/>
    <event type="island" line="L2" t="6"/>
    <event type="line_close" line="L2+L1" t="7"/>)");
  const double open = 0;
  der::rms::RLine& line = one.rms.sim.net.lines[0];
  const auto events = one.events();
  const double expected[] = {2, 1, 2, open, 2, open, 1};  // 4 ohm for each 1
  for (std::size_t k = 0; k < std::size(expected); ++k) {
    events[k].action(one.rms.sim);
    EXPECT_NEAR(line.in_service ? line.x : open, expected[k], 1e-12) << k;
  }
}

TEST(DrawnEvents, ReconnectOnlyAnIsland) {
  Disturbed beside(R"(
    <event type="line_trip" line="L1" t="0.1"/>
    <event type="reconnect" line="L1" t="0.2"/>)");
  EXPECT_EQ(refusal_of([&] { beside.rms.sim.run({.t_end = 1, .events = beside.events()}); }),
            "reconnexion par L1 : la ligne ne sépare pas un îlot du réseau");
}

// Behind two breakers an island comes back when the second one is closed, too, or may be.
TEST(DrawnEvents, ReconnectWhenTheOtherSwitchesAreClosed) {
  for (const char* type : {"line_close", "reconnect"}) {
    Drawing drawing;
    drawing.add("SlackBus", element("V", "20"), "1", "N");
    drawing.add("Switch", element("name", "A"), "1", "2");
    drawing.add("Impedance", element("R_X", "[0, 1]"), "2", "3");
    drawing.add("Switch", element("name", "B"), "3", "4");
    drawing.add("PVbus", element("derType", "bess") + element("Sn", "5"), "4", "N");
    drawing.add("PQbus", element("Pload", "1"), "4", "N");
    const std::string limits = " df='1' dv='20' dphi='180'";
    Drawn drawn(
        "<event type='island' line='A' t='0.1'/><event type='line_trip' line='B' t='0.1'/>"
        "<event type='reconnect' line='B' t='0.2'" +
        limits + "/><event type='" + type + "' line='A' t='0.5'" + limits + "/>" + drawing.text());
    RMSCase rms = build_rms(drawn.network, drawn.request);
    const auto recording = rms.sim.run({.t_end = 1, .events = read_events(drawn.request, rms)});
    ASSERT_FALSE(recording.reconnections.empty()) << type;
    EXPECT_NEAR(recording.reconnections.front(), 0.5, 0.1) << type;
    EXPECT_TRUE(rms.sim.net.lines.at(0).in_service) << type;
    EXPECT_EQ(recording.events.at(3).text, "B : encore ouvert en série : A");
  }
}

TEST(DrawnEvents, NameWhatIsDrawnOpen) {
  for (const char* type : {"line_trip", "line_close", "island", "reconnect"}) {
    for (const char* name : {"D", "câble"}) {
      Drawing drawing;
      drawing.add("SlackBus", element("V", "20"), "1", "N");
      drawing.add("Switch", element("name", "D - nord") + element("state", "open"), "1", "2");
      drawing.add("Impedance", element("name", "câble") + element("R_X", "[0, 1]"), "2", "3");
      drawing.add("PQbus", element("Pload", "1"), "3", "N");
      Drawn drawn("<event type='" + std::string(type) + "' line='" + name + "' t='1'/>" +
                  drawing.text());
      RMSCase rms = build_rms(drawn.network, drawn.request);
      EXPECT_EQ(refusal_of([&] { read_events(drawn.request, rms); }),
                "\"D - nord\" est ouvert sur le schéma : le dessiner fermé et l'ouvrir par un "
                "évènement à t = 0")
          << type << " " << name;
    }
  }
}

TEST(DrawnEvents, NameWhatTheyLack) {
  const std::pair<const char*, const char*> cases[] = {
      {"<event type='Fault'/>",
       "évènement \"Fault\" inconnu (fault, load_step, line_trip, set, p_avail, island, reconnect, "
       "line_close)"},
      {"<event type='fault' bus='1' t-on='1'/>", "évènement fault : attribut 't_off' manquant"},
      {"<event type='fault' t-on='1'/>", "noeud non indiqué"},
      {"<event type='fault' bus='1' t-on='1' t-off='x'/>",
       "évènement fault : t_off illisible : 'x'"},
      {"<event type='load_step' bus='X'/>", "noeud \"X\" introuvable"},
      {"<event type='line_trip' line='L3' t='1'/>", "élément série \"L3\" introuvable"},
      {"<event type='set' device='G' attr='pref'/>", "dispositif \"G\" introuvable"},
      {"<event type='set' device='groupe' value='1'/>", "évènement set : attribut 'attr' manquant"},
      {"<event type='set' device='groupe' attr='pref' value='plus' t='1'/>",
       "évènement set : value illisible : 'plus'"},
  };
  for (const auto& [event, message] : cases) {
    EXPECT_EQ(refusal_of([&] { Disturbed(event).events(); }), message) << event;
  }
}

}  // namespace
