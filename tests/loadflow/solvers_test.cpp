#include <gtest/gtest.h>

#include "circuits.h"
#include "loadflow/newton_raphson.h"

namespace {

/// Slack and load joined by a lossless line of 0.1 per unit.
struct Line : testing::Test {
  Network network;
  Dipole& slack = kinds::SlackBus(network, {.V = 10});
  Dipole& load = kinds::PQbus(network, {.Pload = 200, .Qload = 100});
  Dipole& line = kinds::Impedance(network, {0, 0.1});

  Line() {
    join({&slack.portOut, &load.portOut});
    join({&slack.portIn, &line.portIn});
    join({&line.portOut, &load.portIn});
    network.getAdmittanceMatrix();
  }
};

// V^4 + (2 Q X - 1) V^2 + X^2 (P^2 + Q^2) = 0 and sin(angle) = -P X / V.
TEST_F(Line, VoltageDropOfALoad) {
  newton_raphson::solver(1e-10)(network);
  EXPECT_TRUE(network.converged.value());
  const double V = std::sqrt((0.8 + std::sqrt(0.64 - 4 * 0.05)) / 2);
  EXPECT_NEAR(load.V, 10 * V, 1e-9);
  EXPECT_NEAR(load.phase, -std::asin(0.2 / V), 1e-9);
  EXPECT_NEAR(slack.Pgen, 200, 1e-7);
}

}  // namespace
