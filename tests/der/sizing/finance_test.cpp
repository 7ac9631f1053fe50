#include "der/sizing/finance.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/error.h"

namespace {

using namespace der::finance;

TEST(Finance, CapitalAndItsReplacements) {
  EXPECT_NEAR(crf(0.08, 20), 0.1018522, 1e-7);
  EXPECT_EQ(crf(1e-13, 20), 0.05);
  EXPECT_NEAR(real_rate(0.10, 0.03), 0.0679612, 1e-7);

  // Replaced in years 10 and 20; half of the last one is left in year 25.
  const double left = 50 / std::pow(1.08, 25);
  const double bought = 100 + 100 / std::pow(1.08, 10) + 100 / std::pow(1.08, 20);
  EXPECT_NEAR(lifecycle_pv({.capex = 100, .life = 10}, 25, 0.08), bought - left, 1e-9);
  EXPECT_NEAR(lifecycle_pv({.capex = 100, .life = 10}, 25, 0.08, false), bought, 1e-9);
  EXPECT_NEAR(annualized_capital({.capex = 100, .life = 10}, 25, 0.08), 15.03294, 1e-5);
  EXPECT_NEAR(lifecycle_pv({.capex = 100, .life = 10, .escalation = 0.02}, 25, 0.08), 177.4950,
              1e-4);
  // None at the very end, and none at all.
  EXPECT_NEAR(lifecycle_pv({.capex = 100, .life = 10}, 20, 0.08), 146.3193, 1e-4);
  EXPECT_NEAR(lifecycle_pv({.capex = 100, .life = 25}, 20, 0.08), 95.70904, 1e-5);
  // Prices that rise as fast as money is discounted.
  EXPECT_NEAR(lifecycle_pv({.capex = 100, .life = 5, .escalation = 0.08}, 20, 0.08), 400, 1e-9);

  EXPECT_THROW(crf(0.05, 0), Error);
  EXPECT_THROW(lifecycle_pv({.capex = 100, .life = 0}, 20, 0.08), Error);
  EXPECT_THROW(lifecycle_pv({.capex = 100, .life = -1}, 20, 0.08), Error);
  // A life of no length that anyone can tell from 0 does not keep the server busy either.
  EXPECT_GT(lifecycle_pv({.capex = 1, .life = 1e-12}, 20, 0.08), 1e12);
}

TEST(Finance, CashFlows) {
  EXPECT_NEAR(npv({-100, 60, 60}, 0.1), -100 + 60 / 1.1 + 60 / 1.21, 1e-12);
  EXPECT_EQ(npv({}, 0.1), 0);
  EXPECT_NEAR(irr({-100, 60, 60}), 0.1306624, 1e-7);
  EXPECT_NEAR(irr({-100, 0, 0, 0, 0, 0, 0, 0, 0, 0, 100 * std::pow(1.07, 10)}), 0.07, 1e-9);
  EXPECT_TRUE(std::isnan(irr({100, 60})));
  EXPECT_EQ(irr({}), -0.99);
  EXPECT_EQ(irr({0, 0}), -0.99);

  EXPECT_NEAR(payback({-100, 60, 60}), 1 + 40.0 / 60, 1e-12);
  EXPECT_NEAR(payback({-100, 60, 60}, 0.1), 1.916667, 1e-6);
  EXPECT_NEAR(payback({10, -20, 30}), 1 + 10.0 / 30, 1e-12);
  for (const Series& never : {Series{-100, 10, 10}, Series{0, 10}, Series{-5}, Series{}}) {
    EXPECT_TRUE(std::isnan(payback(never)));
  }
  EXPECT_EQ(lcoe(1000, 5000), 0.2);
  EXPECT_TRUE(std::isinf(lcoe(1000, 0)));
}

}  // namespace
