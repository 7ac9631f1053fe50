#include <gtest/gtest.h>

#include "fault.h"

namespace {

/// A grid of 20 kV, a transformer, a line of low voltage, and what the request says of the voltage.
struct Case {
  const char* what;
  std::string slack, transformer, header, fault;
  double Un;  ///< V
  std::vector<std::string> warnings;
};

TEST(FaultVoltage, IsNamedWhereTheDrawingDoesNotAgree) {
  const std::string V = element("V", "20"), ratio = element("tapRatio", "50");
  const std::string grid = element("grid-voltage", "20000");
  const std::string taken = "tension nominale au point de défaut : ";
  const Case cases[] = {
      {"all fit", V, ratio, grid + element("cc-voltage", "400"), "B", 400, {}},
      {"the ratios tell",
       V,
       ratio,
       element("grid-voltage", "400"),
       "A",
       20000,
       {taken + "20000 V, d'après les rapports de transformation (<cc-voltage> absent)"}},
      {"the fault has moved",
       V,
       ratio,
       grid + element("cc-voltage", "400"),
       "A",
       400,
       {taken + "400 V (<cc-voltage>), où le dessin donne 20000 V"}},
      {"nothing tells",
       "",
       ratio,
       grid,
       "B",
       20000,
       {taken + "20000 V (<grid-voltage>), faute de V au réseau et de <cc-voltage>"}},
      {"kilovolts",
       V,
       "",
       element("grid-voltage", "20"),
       "B",
       20,
       {taken + "20 V (<grid-voltage>), où le dessin donne 20000 V"}},
      {"one level of ohms", V, "", grid, "B", 20000, {}},
  };
  for (const Case& test : cases) {
    Drawing drawing;
    drawing.elements(test.header);
    drawing.add("SlackBus", test.slack + element("Xd", "1"), "A", "N");
    drawing.add("Impedance", test.transformer + element("R_X", "[0, 0.01]"), "A", "B");
    const ComputedFault fault(drawing, "3ph", drawing.port_on(test.fault));
    EXPECT_EQ(fault.result.Un, test.Un) << test.what;
    EXPECT_EQ(fault.warnings, test.warnings) << test.what;
  }
}

// A generator tells its level like the grid, and a voltage that can't be there tells that the
// transformer between lacks its ratio.
TEST(FaultVoltage, GeneratorsTellTheirLevel) {
  for (const std::string ratio : {"13.75", "1"}) {
    Drawing drawing;
    drawing.header("grid-voltage", ratio == "1" ? "20000" : "400");
    if (ratio == "1") drawing.add("SlackBus", element("V", "20") + element("Xd", "1"), "B", "N");
    drawing.add("PVbus", element("V", "5.5") + element("Xd", "0.9"), "A", "N");
    drawing.add("Impedance", element("tapRatio", ratio) + element("R_X", "[0, 0.01]"), "A", "B");
    const ComputedFault fault(drawing, "3ph", drawing.port_on("A"));
    ASSERT_EQ(fault.warnings.size(), 1);
    if (ratio == "1") {
      EXPECT_EQ(fault.warnings.front(),
                "PVbus2 : V = 5.5 kV, où le dessin donne un niveau de 20 kV (tapRatio manquant ?)");
    } else {
      EXPECT_NEAR(fault.result.Ik, 1.1 * 5500 / std::sqrt(3) / 0.9, 1e-6);
    }
  }
}

// grid-voltage may be left over from a study of another network.
TEST(FaultVoltage, MotorsAreRatedAtTheDrawnLevel) {
  std::vector<double> currents;
  for (const char* grid_voltage : {"20000", "63000"}) {
    Drawing drawing;
    drawing.header("grid-voltage", grid_voltage).header("cc-voltage", "20000");
    drawing.add("SlackBus", element("V", "20") + element("Xd", "1"), "A", "N");
    drawing.add("PQbus", element("derType", "motor") + element("imSn", "5"), "A", "N");
    currents.push_back(ComputedFault(drawing, "3ph", drawing.port_on("A")).result.Ik);
  }
  EXPECT_GT(currents[0], 1.1 * 20000 / std::sqrt(3));  // what the grid gives alone
  EXPECT_DOUBLE_EQ(currents[1], currents[0]);
}

}  // namespace
