#include "base/numbers.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <random>

namespace {

constexpr double inf = std::numeric_limits<double>::infinity();
constexpr double nan = std::numeric_limits<double>::quiet_NaN();

TEST(Numbers, WrittenInEachNotation) {
  struct Case {
    double x;
    const char *shortest, *significant, *fixed;
  };
  const Case cases[] = {
      {2, "2.0", "2", "2.000"},
      {0, "0.0", "0", "0.000"},
      {-0.0, "-0.0", "-0", "-0.000"},
      {0.1, "0.1", "0.1", "0.100"},
      {1.0 / 3, "0.3333333333333333", "0.3333333", "0.333"},
      {-1234.5678, "-1234.5678", "-1234.568", "-1234.568"},
      {0.0001, "0.0001", "0.0001", "0.000"},
      {0.00001, "1e-05", "1e-05", "0.000"},
      {1.5e-7, "1.5e-07", "1.5e-07", "0.000"},
      {100000, "100000.0", "100000", "100000.000"},
      {12345678, "12345678.0", "1.234568e+07", "12345678.000"},
      {9999999999999998, "9999999999999998.0", "1e+16", "9999999999999998.000"},
      {1e16, "1e+16", "1e+16", "10000000000000000.000"},
      {1e300, "1e+300", "1e+300", nullptr},
      {5e-324, "5e-324", "4.940656e-324", "0.000"},
      {inf, "inf", "inf", "inf"},
      {-inf, "-inf", "-inf", "-inf"},
      {nan, "nan", "nan", "nan"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(numbers::shortest(c.x), c.shortest);
    EXPECT_EQ(numbers::significant(c.x, 7), c.significant);
    if (c.fixed) {
      EXPECT_EQ(numbers::fixed(c.x, 3), c.fixed);
    }
  }
}

TEST(Numbers, ReadFromWholeDecimalTextsOnly) {
  const std::pair<const char*, double> good[] = {{"4", 4},
                                                 {"+4", 4},
                                                 {"-4.5", -4.5},
                                                 {".5", .5},
                                                 {"5.", 5},
                                                 {" 7 ", 7},
                                                 {"7.96E-5", 7.96e-5},
                                                 {"1e400", inf},
                                                 {"-1e400", -inf},
                                                 {"1e-400", 0},
                                                 {"INF", inf},
                                                 {"-Infinity", -inf},
                                                 {"+inf", inf},
                                                 {"\u00a03\u2003", 3},
                                                 {"5e-324", 5e-324}};
  for (const auto& [text, value] : good) EXPECT_EQ(numbers::parse(text), value) << text;
  EXPECT_TRUE(std::isnan(numbers::parse("NaN").value()));
  for (const char* text : {"", " ", "+", "-", "+-4", "--4", "0x10", "1,5", "4 5", "5P20", "3ph",
                           "1e", "nan(1)", "infinit", "e5", ".", "1_000"}) {
    EXPECT_EQ(numbers::parse(text), std::nullopt) << text;
  }
}

TEST(Numbers, WithDecimalCommasHaveBlanksBetweenThem) {
  for (const char* list : {"0,4, 0,7", "[-1,25,\n 0,7, 12,5]", "0, 0,4", "[0,4, 1]",
                           "0, 0, 0,15, 0,5, 1", "0,4 0,7", "55,5, 60, 48,5"}) {
    EXPECT_TRUE(numbers::has_decimal_commas(list)) << list;
  }
  for (const char* list :
       {"", "1", "1,2", "1, 2", "1,2,3,4", "1, 2, 3, 4", "1,2, 3", "1, 2,3 4", "0.5,1.5, 2.5,3.5",
        "1,2, 3, 4", "0,0,1, 1,1,0", "1,-2, 3,-4", "10,20, 30", "0,4"}) {
    EXPECT_FALSE(numbers::has_decimal_commas(list)) << list;
  }
}

TEST(Numbers, ReadBackToTheSameBits) {
  std::mt19937_64 random(1);
  for (int k = 0; k < 20000; ++k) {
    const std::uint64_t bits = random();
    double x;
    std::memcpy(&x, &bits, sizeof x);
    if (std::isnan(x)) continue;
    ASSERT_EQ(numbers::parse(numbers::shortest(x)), x);
  }
}

TEST(Numbers, IntegersKeepTheirRange) {
  EXPECT_EQ(numbers::parse_integer(" +12 "), 12);
  EXPECT_EQ(numbers::parse_integer("-9223372036854775808"),
            std::numeric_limits<std::int64_t>::min());
  for (const char* text : {"1.0", "", "9223372036854775808", "1e3", "+-1"}) {
    EXPECT_EQ(numbers::parse_integer(text), std::nullopt) << text;
  }
  EXPECT_EQ(numbers::truncate(7.9), 7);
  EXPECT_EQ(numbers::truncate(-7.9), -7);
  EXPECT_EQ(numbers::truncate(-9223372036854775808.0), std::numeric_limits<std::int64_t>::min());
  for (const double x : {9223372036854775808.0, -1e19, inf, nan}) {
    EXPECT_EQ(numbers::truncate(x), std::nullopt);
  }
}

TEST(Numbers, RoundHalvesToTheEvenDigit) {
  struct Case {
    double x;
    int decimals;
    double rounded;
  };
  // 2.675 lies below the half in binary, 0.125 exactly on it.
  for (const Case& c : {Case{2.5, 0, 2},
                        {3.5, 0, 4},
                        {-0.5, 0, 0},
                        {2.675, 2, 2.67},
                        {0.125, 2, 0.12},
                        {0.375, 2, 0.38},
                        {1e300, 2, 1e300},
                        {inf, 1, inf}}) {
    EXPECT_EQ(numbers::round(c.x, c.decimals), c.rounded) << c.x;
  }
}

}  // namespace
