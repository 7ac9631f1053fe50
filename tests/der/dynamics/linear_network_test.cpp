#include "der/dynamics/linear_network.h"

#include <gtest/gtest.h>

namespace {

using der::rms::LinearNetwork;

constexpr double tolerance = 1e-12;

// A chain whose equations differ in both directions, as behind a phase shifter.
LinearNetwork chain(int size, const std::vector<int>& ports) {
  std::vector<Entry<Complex>> entries;
  for (int k = 0; k < size; ++k) {
    entries.push_back({k, k, {3, 1}});
    if (k > 0) entries.push_back({k, k - 1, {-1, 0.5}});
    if (k > 0) entries.push_back({k - 1, k, {-1, -0.2}});
  }
  LinearNetwork network;
  EXPECT_TRUE(network.factor(size, entries, ports));
  return network;
}

// With a few ports the responses are added up, with many the network is solved.
TEST(LinearNetwork, AgreesWithItsWholeSolution) {
  for (const std::vector<int>& ports : {std::vector{4, 1}, std::vector(30, 2)}) {
    LinearNetwork network = chain(6, ports);
    for (std::size_t k = 0; k < ports.size(); ++k) network.inputs[k] = {1.0 + k, -2};
    network.solve();
    network.add(1, {0, 5});
    const std::vector<Complex> solution = network.everywhere();
    for (std::size_t k = 0; k < ports.size(); ++k) {
      EXPECT_LT(std::abs(network.outputs[k] - solution[ports[k]]), tolerance);
    }
    for (int k = 0; k < 6; ++k) EXPECT_LT(std::abs(network.at(k) - solution[k]), tolerance);
  }
}

}  // namespace
