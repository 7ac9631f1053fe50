#include "der/automation/reliability.h"

#include <gtest/gtest.h>

#include "base/error.h"
#include "grids.h"

namespace {

using namespace der::flisr;

// A fault in {A, B} cuts 60 customers off. With automation D1 and I1 isolate it, and T supplies D
// and F (50 customers, 500 kW) after 50.1 s; the crew does so 2 operations after 5400 s.
TEST(Reliability, AddsUpTheFaultsOfAYear) {
  GridDrawing drawing = two_feeders();
  drawing.edge("AB").rate = 0.2;
  drawing.section("B", "B2", {.rate = 0.3}).section("X", "Y", {.rate = 5});
  drawing.edge("I1").rate = 9;
  FaultStudy study(drawing.grid, {});
  const ReliabilityResult result = reliability(study, {.discount = 0});
  ASSERT_EQ(result.per_element.size(), 2u) << "switches do not fail, nor does what has no voltage";
  EXPECT_EQ(drawing.grid.edges[result.per_element[1].edge].name, "BB2");
  EXPECT_EQ(result.per_element[0].toll.automated.CMI, 10 * 240);
  const double saved = 0.5 * 500 * (6600 - 50.1) / 3600;
  const std::vector<std::pair<const char*, double>> expected = {
      {"clients", 100},
      {"taux de défaillance total (/an)", 0.5},
      {"SAIFI sans automatisation (/an)", 0.5 * 60 / 100},
      {"SAIFI avec FLISR (/an)", 0.5 * 10 / 100},
      {"MAIFI avec FLISR (/an)", 0.5 * 50 / 100},
      {"SAIDI sans automatisation (min/an)", 0.5 * (10 * 240 + 50 * 110) / 100},
      {"SAIDI avec FLISR (min/an)", 0.5 * 10 * 240 / 100},
      {"ASAI avec FLISR (%)", 100 * (1 - 12.0 / 525600)},
      {"END avec FLISR (kWh/an)", 0.5 * (400 + 500 * 50.1 / 3600)},
      {"organes télécommandés", 4},
      {"IPD", 3},
      {"investissement automatisation (F)", 17.8e6},
      {"gain annuel END évitée (F/an)", 1000 * saved},
      {"annuité de l'investissement (F/an)", 17.8e6 / 15},
      {"temps de retour simple (ans)", 17800 / saved},
  };
  for (const auto& [name, value] : expected) {
    EXPECT_NEAR(*result.kpi.at(name).number(), value, 1e-9 * value) << name;
  }
  EXPECT_EQ(result.kpi.size(), 17u);

  // 8 % over 15 years
  EXPECT_NEAR(*reliability(study).kpi.at("annuité de l'investissement (F/an)").number(),
              17.8e6 * 0.116829545, 1);
  EXPECT_THROW(reliability(study, {.years = 0}), Error);
}

}  // namespace
