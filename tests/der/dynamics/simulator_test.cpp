#include "der/dynamics/simulator.h"

#include <gtest/gtest.h>

#include <numeric>

#include "der/dynamics/events.h"

namespace {

using namespace der::rms;

// A machine swings against a strong grid with the frequency of the linearised model,
// sqrt(wb K / 2H) with K = E V cos(delta) / X.
TEST(Simulation, MachineSwingsAtItsNaturalFrequency) {
  RNetwork net{.n = 2};
  net.add_line({.i = 0, .j = 1, .x = 0.3});
  Devices devices;
  devices.add(Grid{.bus = 0});
  const int machine = devices.add(SyncGen{.bus = 1, .s_mva = 1, .p_set = 0.6, .H = 4, .R = {}});
  RMSSimulator simulator(net, devices);
  // A short load leaves the network as it was, and the machine swinging.
  const Recording recording =
      simulator.run({.t_end = 20, .events = {load_step(1, 0.1, 0), load_step(1, -0.1, 0.1)}});
  const Series& delta = *recording.devices[machine].find("delta");
  const double mean = std::accumulate(delta.begin(), delta.end(), 0.0) / delta.size();
  std::vector<double> crossings;
  for (std::size_t k = 500; k < delta.size(); ++k) {
    if (delta[k - 1] < mean && delta[k] >= mean) crossings.push_back(recording.t[k]);
  }
  const double period = (crossings.back() - crossings.front()) / (crossings.size() - 1);
  const Complex I = (1.0 - simulator.V0()[1]) / Complex(0, 0.3);
  const Complex internal = simulator.V0()[1] - Complex(0, 0.25) * I;
  const double K = std::abs(internal) * std::cos(std::arg(internal)) / 0.55;
  EXPECT_NEAR(1 / period, std::sqrt(100 * std::numbers::pi * K / 8) / (2 * std::numbers::pi),
              0.005);
}

}  // namespace
