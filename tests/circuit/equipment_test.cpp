#include "circuit/equipment.h"

#include <gtest/gtest.h>

#include "base/error.h"
#include "circuit/kinds.h"

namespace {

TEST(Equipment, WholeNumbers) {
  Network network;
  Dipole& dipole = kinds::PQbus(network);
  const std::pair<Value, int> cases[] = {
      {2.5, 2}, {3.5, 4}, {-0.5, 0}, {"  -3 ", -3}, {"beaucoup", 7}, {NAN, 7}, {Value(), 7},
  };
  for (const auto& [value, expected] : cases) {
    dipole.extra["capSteps"] = value;
    EXPECT_EQ(equipment::whole(dipole, "capSteps", 7), expected) << value.text();
  }
  for (const double too_large : {INF, -INF, 1e12}) {
    dipole.extra["capSteps"] = too_large;
    EXPECT_THROW(equipment::whole(dipole, "capSteps", 7), Error) << too_large;
  }
}

// A mistyped number is told once, however often it is read; a word for "none" is not.
TEST(Equipment, UnreadableNumbersAreWarnedOf) {
  Network network;
  Dipole& dipole = kinds::PQbus(network);
  dipole.name = "M1";
  dipole.extra["imSn"] = "0,5";
  dipole.extra["imRX"] = "aucun";
  dipole.extra["lineSpan"] = Value::Numbers{0, 0, 5};
  for (int reading = 0; reading < 2; ++reading) {
    EXPECT_EQ(equipment::number(dipole, "imSn", 3), 3);
    EXPECT_EQ(equipment::number(dipole, "imRX", 4), 4);
    EXPECT_EQ(equipment::pair(dipole, "lineSpan"), std::pair(0.0, 0.0));
  }
  const std::string point = " (le séparateur décimal est le point) : ";
  EXPECT_EQ(network.warnings,
            (std::vector<std::string>{
                "M1 : imSn = \"0,5\" n'est pas un nombre" + point + "valeur ignorée",
                "M1 : lineSpan = \"[0.0, 0.0, 5.0]\" n'est pas une paire de nombres" + point +
                    "seuls les deux premiers comptent"}));
}

TEST(Equipment, IsWhatItsBusMayStandFor) {
  const struct {
    const char *bus, *word;
    Equipment equipment;
  } cases[] = {
      {"PQbus", "Induction", Equipment::motor},   {"PQbus", " motor", Equipment::plain},
      {"PVbus", " StatCom ", Equipment::statcom}, {"PVbus", "pv", Equipment::pv},
      {"PVbus", "PV", Equipment::plain},          {"SlackBus", "diesel", Equipment::diesel},
      {"SlackBus", "Diesel", Equipment::plain},   {"PVbus", "", Equipment::plain},
      {"PVbus", "motor", Equipment::plain},
  };
  Network network;
  for (const auto& [bus, word, equipment] : cases) {
    EXPECT_EQ(equipment::type_named(network.add(bus), word), equipment) << bus << word;
  }
}

TEST(Equipment, UnnamedEquipmentIsCalledByItsId) {
  Network network;
  Dipole& dipole = kinds::PQbus(network);
  dipole.Id = 7;
  EXPECT_EQ(equipment::label(dipole, "CB"), "CB7");
  dipole.name = "";
  EXPECT_EQ(equipment::label(dipole, "CB"), "CB7");
  dipole.name = "Batterie";
  EXPECT_EQ(equipment::label(dipole, "CB"), "Batterie");
}

}  // namespace
