#include "bridge/studies/dispatch.h"

#include <gtest/gtest.h>

#include "base/series.h"
#include "bridge/drawing/economics.h"
#include "bridge/drawn.h"
#include "der/milp/solver.h"

namespace {

// An island: the slack is a generating set.
Drawing island(const std::string& slack) {
  Drawing drawing;
  drawing.add("SlackBus", element("derType", "diesel") + slack, "1", "N");
  drawing.add("Impedance", element("R_X", "[1, 1]"), "1", "2");
  drawing.add("PQbus", element("Pload", "0.2"), "2", "N");
  return drawing;
}

TEST(DrawnDispatch, OfAnIslandRunsItsReferenceSet) {
  Drawn drawn(island(element("Sn", "0.5")));
  const std::string section = solve_dispatch(drawn.network, drawn.request);
  EXPECT_EQ(section.find("grid_import"), std::string::npos);
  const auto& tags = drawn.dipole(1).out_tags;
  EXPECT_NEAR(tags.at("Pt").get_if<Series>()->at(0), 0.2, 1e-9);
  EXPECT_NEAR(tags.at("ut").get_if<Series>()->at(0), 1, 1e-9);
  EXPECT_EQ(refusal_of([] {
              Drawn unrated(island(""));
              solve_dispatch(unrated.network, unrated.request);
            }),
            "SlackBus1 : puissance Sn (MVA) du groupe de référence manquante");
}

TEST(EconomicSection, WarnsOfAPlanThatIsNotProven) {
  Network network;
  kpi_section(network, "dispatch", 0, {}, {}, "Optimal");
  EXPECT_TRUE(network.warnings.empty());
  kpi_section(network, "dispatch", 0, {}, {}, der::milp::out_of_time);
  EXPECT_EQ(network.warnings,
            std::vector<std::string>{"durée maximale atteinte : le plan est le "
                                     "meilleur trouvé, un autre peut coûter moins"});
}

TEST(DrawnDispatch, NamesTheSettingThatIsNoNumber) {
  for (const char* setting : {"curtail-max", "reserve-ren", "p-import-max", "time-step"}) {
    Drawing drawing;
    drawing.header(setting, "x");
    drawing.add("SlackBus", "", "1", "N");
    Drawn drawn(drawing);
    EXPECT_EQ(refusal_of([&] { solve_dispatch(drawn.network, drawn.request); }),
              std::string(setting) + " illisible : 'x'");
  }
}

}  // namespace
