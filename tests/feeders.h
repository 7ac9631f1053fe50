#pragma once

#include <gtest/gtest.h>

#include "der/feeder/feeder.h"

#define EXPECT_COMPLEX(actual, expected, eps) \
  EXPECT_LT(std::abs((actual) - (expected)), eps) << (actual)

/// The source S and the bus B, 0.4 kV, joined by a line of 0.1 + 0.05j ohm on each phase, with 30
/// kW and 15 kvar at B.
inline der::Feeder two_buses() {
  der::Feeder feeder{.source = "S"};
  feeder.add_bus("S", 0.4);
  feeder.add_bus("B", 0.4);
  feeder.add_line(
      der::Line::balanced({.frm = "S", .to = "B", .r = 0.1, .x = 0.05, .ampacity = 100}));
  feeder.add_load(der::Load::balanced("B", 30, 15));
  return feeder;
}
