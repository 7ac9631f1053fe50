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
