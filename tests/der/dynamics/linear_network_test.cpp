#include "der/dynamics/linear_network.h"

#include <gtest/gtest.h>

#include <numeric>

namespace {

using namespace der::rms;

constexpr int size = 200;
constexpr double tolerance = 1e-12;

// A chain whose equations differ in both directions, as behind a phase shifter.
LinearNetwork chain(const std::vector<int>& ports) {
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

// A few ports know what they do to each other; for many the network is solved, without what lies
// beside them where that is most of it.
class Ports : public testing::TestWithParam<int> {
 protected:
  Ports() { std::iota(ports.begin(), ports.end(), 0); }
  std::vector<int> ports = std::vector<int>(GetParam());
};
INSTANTIATE_TEST_SUITE_P(FewAndMany, Ports, testing::Values(3, 30, 60, size));

TEST_P(Ports, AgreeWithTheWholeSolution) {
  LinearNetwork network = chain(ports);
  for (const int k : ports) network.inputs[k] = {1.0 + k, -2};
  network.solve();
  const std::vector<Complex> solution = network.everywhere();
  for (const int k : ports) EXPECT_LT(std::abs(network.outputs[k] - solution[k]), tolerance);
  for (int k = 0; k < size; ++k) EXPECT_LT(std::abs(network.at(k) - solution[k]), tolerance);
}

}  // namespace
