#pragma once

#include <gtest/gtest.h>

#include <cmath>

#include "base/error.h"
#include "der/dispatch/dispatch.h"

/// Small dispatch problems and what they come to.
namespace der::dispatch {

inline double value(const Indicators& figures, const std::string& label) {
  const Value* found = figures.find(label);
  EXPECT_TRUE(found) << label;
  return found ? found->number().value_or(NAN) : NAN;
}

/// Steps of one hour without reserve, for costs that are easily checked by hand.
inline DispatchProblem site(Series load) {
  return {.demand = {.load = std::move(load)}, .reserve_load_frac = 0, .reserve_ren_frac = 0};
}

/// The same with a grid link that only sells to the site.
inline DispatchProblem site(Series load, Series price) {
  DispatchProblem problem = site(std::move(load));
  problem.grid = GridLink{.price_import = std::move(price), .price_export = {0}};
  return problem;
}

inline std::string refusal(const DispatchProblem& problem, const DispatchOptions& options = {}) {
  try {
    solve_dispatch(problem, options);
  } catch (const Error& error) {
    return error.class_name() + ": " + error.what();
  }
  return "";
}

inline void expect_near(const Series& actual, const Series& expected) {
  ASSERT_EQ(actual.size(), expected.size());
  for (std::size_t t = 0; t < actual.size(); ++t) {
    EXPECT_NEAR(actual[t], expected[t], 1e-5) << "step " << t;
  }
}

}  // namespace der::dispatch
