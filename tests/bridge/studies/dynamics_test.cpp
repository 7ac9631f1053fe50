#include "bridge/studies/dynamics.h"

#include <gtest/gtest.h>

#include "base/error.h"
#include "base/series.h"
#include "bridge/drawn.h"
#include "loadflow/regulation.h"
#include "nodal/newton_raphson.h"

namespace {

const Series& series(const Dipole& dipole, const char* tag) {
  return *dipole.out_tags.at(tag).get_if<Series>();
}

// A load behind a transformer, whose tap changer keeps its voltage whichever way it is drawn and
// whatever stands beside it.
TEST(DrawnDynamics, TapChangersRegulate) {
  const std::string regulated = element("R_X", "[0, 2]") + element("tapMode", "voltage");
  const std::string fixed = element("R_X", "[0, 1]") + element("tapRatio", "1.1");
  for (const bool turned : {false, true}) {
    for (const bool with_fixed : {false, true}) {
      SCOPED_TRACE(testing::Message()
                   << "turned " << turned << ", with a fixed ratio " << with_fixed);
      Drawing drawing;
      drawing.header("t-end", "8").header("tap-delay", "1").header("tap-delay-next", "0.5");
      drawing.add("SlackBus", element("V", with_fixed ? "22" : "20"), "1", "N");
      drawing.add("Impedance", with_fixed ? fixed : element("R", "0.01"), "1", "2");
      // The regulated side is that of the load.
      const int changer =
          turned ? drawing.add("Impedance", regulated + element("tapNode", "primary"), "3", "2")
                 : drawing.add("Impedance", regulated, "2", "3");
      drawing.add("PQbus", element("Pload", "10") + element("Qload", "8"), "3", "N");
      Drawn drawn(drawing);
      solve_dynamics(drawn.network, drawn.request);
      const Series& kv = series(drawn.dipole(4), "Vt");
      EXPECT_LT(kv.front(), 20 * 0.96);
      EXPECT_NEAR(kv.back(), 20, 20 * 0.0094);
      const auto& tags = drawn.dipole(changer).out_tags;
      const double pos = *tags.at("tap-pos").number();
      EXPECT_GE(turned ? pos : -pos, 3);
      EXPECT_NEAR(*tags.at("tap-ratio").number(), 1 + 0.0125 * pos, 1e-12);
    }
  }
}

// The generator delivers its power through the switch, and hardly any reactive power flows.
TEST(DrawnDynamics, StartWithAGeneratorBehindAClosedSwitch) {
  Drawing drawing;
  drawing.header("t-end", "0.1").header("record-points", "1");
  drawing.add("SlackBus", element("V", "20"), "1", "N");
  drawing.add("Switch", "", "1", "2");
  drawing.add("PVbus", element("V", "20") + element("Pgen", "3") + element("Pload", "1"), "2", "N");
  Drawn drawn(drawing);
  solve_dynamics(drawn.network, drawn.request);
  EXPECT_NEAR(series(drawn.dipole(1), "Pt").front(), -2, 1e-4);
  EXPECT_NEAR(series(drawn.dipole(1), "Qt").front(), 0, 0.2);
  EXPECT_NEAR(series(drawn.dipole(3), "Pt").back(), 3, 1e-4);
  // 0.8 of its rating behind 0.25 pu: arctan 0.2
  EXPECT_NEAR(series(drawn.dipole(3), "deltaT").front(), 11.3, 0.2);
}

// Transformers on unlike taps feed busbar sections that a coupler joins, where two generators ask
// for unlike voltages.
TEST(DrawnDynamics, StartsWhereTheLoadFlowStands) {
  for (const bool with_generators : {false, true}) {
    Drawing drawing;
    drawing.header("t-end", "0.1").header("record-points", "1");
    drawing.add("SlackBus", element("V", "20"), "1", "N");
    const std::string transformer = element("R_X", "[0.05, 2]") + element("tapMode", "fixed");
    drawing.add("Impedance", transformer, "1", "2");
    drawing.add("Impedance", transformer + element("tapPos", "-2"), "1", "3");
    drawing.add("Switch", "", "2", "3");
    for (const char* section : {"2", "3"}) {
      drawing.add("PQbus", element("Pload", "4") + element("Qload", "1"), section, "N");
      if (!with_generators) continue;
      const std::string V = element("V", section == std::string("2") ? "20.1" : "20.3");
      drawing.add("PVbus", V + element("Pgen", "1"), section, "N");
    }
    Drawn still(drawing), moving(drawing);
    still.network.getAdmittanceMatrix();
    regulation::solve_load_flow(still.network, newton_raphson::method());
    solve_dynamics(moving.network, moving.request);
    for (const int load : {5, with_generators ? 7 : 6}) {
      const double kv = std::abs(still.dipole(load).U) / 1000;
      EXPECT_NEAR(series(moving.dipole(load), "Vt").front(), kv, 1e-3);
    }
  }
}

TEST(DrawnDynamics, RecordsAsOftenAsAsked) {
  const struct {
    const char *t_end, *points;
    std::size_t records;
    double last;
  } cases[] = {
      {"2.5", "1000", 1251, 2.5}, {"0.5", "1000", 501, 0.5},  {"1", "10", 11, 1},
      {"1", "-3", 1001, 1},       {"0.75", "100", 94, 0.744},
  };
  for (const auto& [t_end, points, records, last] : cases) {
    Drawing drawing;
    drawing.header("t-end", t_end).header("record-points", points);
    drawing.add("SlackBus", element("V", "20"), "1", "N");
    Drawn drawn(drawing);
    const std::string section = solve_dynamics(drawn.network, drawn.request);
    EXPECT_EQ(series(drawn.dipole(1), "Vt").size(), records) << t_end;
    const std::string times = section.substr(0, section.find("]</t>"));
    EXPECT_EQ(std::stod(times.substr(times.rfind(' '))), last) << t_end;
  }
}

TEST(DrawnDynamics, RefusesRunsWithoutAnEnd) {
  const std::pair<const char*, const char*> cases[] = {
      {"dt", "0"}, {"dt", "nan"}, {"t-end", "inf"}, {"record-points", "0.5"}, {"dyn-sbase", "0"}};
  for (const auto& [tag, value] : cases) {
    Drawing drawing;
    drawing.header(tag, value);
    drawing.add("SlackBus", element("V", "20"), "1", "N");
    Drawn drawn(drawing);
    EXPECT_THROW(solve_dynamics(drawn.network, drawn.request), Error) << tag << " " << value;
  }
}

TEST(DrawnDynamics, TellsHowToRecordLess) {
  Drawing drawing;
  drawing.header("t-end", "10000").header("record-points", "1e9");
  drawing.add("SlackBus", element("V", "20"), "1", "N");
  Drawn drawn(drawing);
  EXPECT_EQ(refusal_of([&] { solve_dynamics(drawn.network, drawn.request); }),
            "trop de valeurs à enregistrer : diminuer record-points");
}

TEST(DrawnDynamics, NamesWhatStartsBeyondItsLimits) {
  struct Case {
    std::string generator;
    const char* excess;  // in the warning; empty for none
  };
  const std::string battery = element("derType", "bess") + element("V", "10");
  const std::string exciter = element("Ka", "200") + element("Td0p", "5");
  const Case cases[] = {
      {battery + element("Pgen", "2") + element("Sn", "2") + element("Emax", "1"), "puissance"},
      {battery + element("Pgen", "1") + element("Sn", "2") + element("Emax", "4"), ""},
      {battery, "courant"},  // without a rating
      {element("V", "10.5") + element("Sn", "2") + exciter, "tension d'excitation"},
      {element("V", "10") + element("Sn", "6") + exciter, ""},
      {element("derType", "pv") + element("Pgen", "2") + element("Sn", "1.5"), "puissance"},
  };
  for (const auto& [generator, excess] : cases) {
    Drawing drawing;
    drawing.header("t-end", "0.1");
    drawing.add("SlackBus", element("V", "10"), "1", "N");
    drawing.add("Impedance", element("R_X", "[0.1, 0.4]"), "1", "2");
    drawing.add("PQbus", element("Pload", "2"), "2", "N");
    drawing.add("PVbus", element("name", "X") + generator, "2", "N");
    Drawn drawn(drawing, 10);
    solve_dynamics(drawn.network, drawn.request);
    const std::vector<std::string>& warnings = drawn.network.warnings;
    ASSERT_EQ(warnings.size(), *excess ? 1u : 0u) << generator;
    if (!*excess) continue;
    const std::string start =
        "X : commence au-delà de ses limites (" + std::string(excess) + " de ";
    EXPECT_TRUE(warnings[0].starts_with(start)) << warnings[0];
  }
}

// Without enough voltage a motor never reaches its speed. One that nobody has switched on yet, or
// that has just been, is no matter.
TEST(DrawnDynamics, WarnsOfAStalledMotor) {
  struct Case {
    const char* ohm;
    const char* start;
    bool stalls;
  };
  for (const auto& [ohm, start, stalls] :
       {Case{"100", "0.1", true}, {"1", "0.9", false}, {"1", "2", false}, {"1", "0", false}}) {
    Drawing drawing;
    drawing.header("t-end", "1").header("record-points", "10");
    drawing.add("SlackBus", element("V", "20"), "1", "N");
    drawing.add("Impedance", element("R_X", std::string("[0, ") + ohm + "]"), "1", "2");
    drawing.add("PQbus",
                element("derType", "motor") + element("name", "pompe") + element("imSn", "1") +
                    element("imLoad", "0.9") + element("imStart", start),
                "2", "N");
    Drawn drawn("<event type='load_step' bus='pompe' t='0'/>" + drawing.text());
    solve_dynamics(drawn.network, drawn.request);
    const std::vector<std::string>& warnings = drawn.network.warnings;
    ASSERT_EQ(warnings.size(), stalls ? 1u : 0u) << ohm << " " << start;
    if (!stalls) continue;
    EXPECT_TRUE(
        warnings[0].starts_with("moteur pompe : décroché en fin de simulation (glissement "));
  }
}

// An island without enough power is named, and when it was lost.
TEST(DrawnDynamics, NamesAnIslandThatIsLost) {
  Drawing drawing;
  drawing.header("t-end", "4").header("record-points", "10");
  drawing.add("SlackBus", element("V", "20"), "1", "N");
  drawing.add("Switch", element("name", "D1"), "1", "2");
  drawing.add("PVbus", element("name", "groupe") + element("V", "20") + element("Sn", "1"), "2",
              "N");
  drawing.add("PQbus", element("Pload", "2"), "2", "N");
  Drawn drawn("<event type='line_trip' line='D1' t='1'/>" + drawing.text());
  const std::string section = solve_dynamics(drawn.network, drawn.request);
  const std::string text = "îlot de groupe : la fréquence de groupe quitte la plage de 40 à 60 Hz";
  ASSERT_EQ(drawn.network.warnings.size(), 1u);
  EXPECT_TRUE(drawn.network.warnings[0].starts_with(text + " à t = 1."))
      << drawn.network.warnings[0];
  EXPECT_NE(section.find(text), std::string::npos);
}

// Its load wants 1 MW.
TEST(DrawnDynamics, NamesABatteryThatHoldsTooLittleForItsPower) {
  for (const auto& [energy, is_enough] : {std::pair{"0.6", false}, {"2", true}}) {
    Drawing drawing;
    drawing.header("t-end", "2").header("record-points", "100");
    drawing.add("SlackBus", element("V", "20"), "1", "N");
    drawing.add("Switch", element("name", "D"), "1", "2");
    drawing.add("PVbus",
                element("name", "batterie") + element("derType", "bess") + element("Sn", "2") +
                    element("Emax", energy),
                "2", "N");
    drawing.add("PQbus", element("Pload", "1"), "2", "N");
    Drawn drawn("<event type='island' line='D' t='0.5'/>" + drawing.text());
    solve_dynamics(drawn.network, drawn.request);
    const std::vector<std::string> expected = {
        "batterie : puissance limitée par son énergie (Emax se vide en une heure au plus vite)"};
    EXPECT_EQ(drawn.network.warnings, is_enough ? std::vector<std::string>() : expected);
  }
}

// Beside a generating set, whatever the load does. Only a battery can give or take more.
TEST(DrawnDynamics, SunAndWindGiveWhatIsDrawn) {
  const std::string battery = element("Emax", "1");
  const std::string plants[] = {
      element("derType", "pv") + element("droop", "0.05"),
      element("derType", "wind") + element("dynModel", "grid_forming"),
      element("derType", "wind") + element("dynModel", "sync_gen"),
      element("derType", "pv") + element("droop", "0.05") + battery,
  };
  for (const std::string& plant : plants) {
    for (const char* dp : {"0.3", "-0.3"}) {
      Drawing drawing;
      drawing.header("t-end", "20").header("dt", "0.005").header("record-points", "100");
      drawing.add("SlackBus",
                  element("dynModel", "sync_gen") + element("Sn", "1") + element("D", "2"), "1",
                  "N");
      drawing.add("Impedance", element("R_X", "[0.1, 0.1]"), "1", "2");
      drawing.add("PVbus", element("Sn", "0.5") + element("Pgen", "0.05") + plant, "2", "N");
      drawing.add("PQbus", element("name", "village") + element("Pload", "0.5"), "2", "N");
      Drawn drawn(std::string("<event type='load_step' bus='village' t='1' dp='") + dp + "'/>" +
                  drawing.text());
      solve_dynamics(drawn.network, drawn.request);
      const double power = series(drawn.dipole(3), "Pt").back();
      const bool is_free = plant.ends_with(battery);
      EXPECT_EQ(power > 0.051 || power < -0.001, is_free) << plant << dp << " gives " << power;
    }
  }
}

}  // namespace
