#include "bridge/metering/random.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {

TEST(Random, NormalNumbersHaveTheirMeanAndDeviation) {
  Random random(1, 2);
  double sum = 0, squares = 0;
  constexpr int count = 100000;
  for (int k = 0; k < count; ++k) {
    const double x = random.normal(3, 2);
    sum += x;
    squares += (x - 3) * (x - 3);
  }
  EXPECT_NEAR(sum / count, 3, 0.03);
  EXPECT_NEAR(std::sqrt(squares / count), 2, 0.03);
  EXPECT_EQ(Random(1, 2).uniform(), Random(1, 2).uniform());
  EXPECT_NE(Random(1, 2).uniform(), Random(1, 3).uniform());
}

// Whatever is drawn between them.
TEST(Random, ManyNormalNumbersAreThoseDrawnOneByOne) {
  Random many(1, 2), single(1, 2);
  for (const std::size_t count : {1, 200, 0, 3, 64}) {
    std::vector<double> values(count);
    many.normal(values);
    for (const double value : values) EXPECT_EQ(value, single.normal(0, 1));
    EXPECT_EQ(many.uniform(), single.uniform());
  }
}

}  // namespace
