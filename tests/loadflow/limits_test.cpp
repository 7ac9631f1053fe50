#include "loadflow/limits.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

// All of them must go to their upper limits, and the network has no solution where more than a few
// do so at a time.
TEST(Limits, ManyChangeOverInFewRuns) {
  constexpr int count = 1000;
  constexpr int most_at_once = 10;
  std::vector<LimitedRegulator> regulators(
      count, {.q = 2, .range = {.Qmin = -1, .Qmax = 1}, .above = -0.01});
  std::vector<LimitedRegulator*> all;
  for (LimitedRegulator& regulator : regulators) all.push_back(&regulator);
  const auto held = [&] { return std::ranges::count(regulators, 1, &LimitedRegulator::limit); };
  std::ptrdiff_t before = 0;
  int runs = 0;
  const auto run = [&] {
    ++runs;
    if (held() > before + most_at_once) return false;
    before = held();
    return true;
  };
  EXPECT_TRUE(keep_limits(all, run));
  EXPECT_EQ(held(), count);
  EXPECT_LT(runs, count / 2);
}

}  // namespace
