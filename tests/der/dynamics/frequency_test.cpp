#include "der/dynamics/frequency.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/error.h"

namespace {

using namespace der::rms;

TEST(Frequency, MetricsOfADip) {
  const Series t = {0, 0.05, 0.1, 0.15, 0.2};
  const Series f = {1, 1, 0.99, 0.98, 0.985};
  const FrequencyMetrics metrics = frequency_metrics(t, f, {.t_event = 0.1});
  EXPECT_NEAR(metrics.nadir_hz, 49, 1e-12);
  EXPECT_NEAR(metrics.zenith_hz, 49.5, 1e-12);  // the sample of the event counts, no earlier one
  EXPECT_NEAR(metrics.rocof_hz_s, 10, 1e-9);    // 1 Hz from 0.05 to 0.15 s
  EXPECT_NEAR(metrics.f_final_hz, 49.25, 1e-12);
  EXPECT_NEAR(metrics.df_final_hz, -0.75, 1e-12);
  EXPECT_NEAR(frequency_metrics(t, f, {.f_nom = 60}).zenith_hz, 60, 1e-12);
  EXPECT_NEAR(frequency_metrics(t, f, {.window = 0.01}).rocof_hz_s, 10, 1e-9);  // next neighbours
  EXPECT_EQ(frequency_metrics(t, f, {.window = 1}).rocof_hz_s, 0);
}

TEST(Frequency, MetricsNeedSamplesAfterTheEvent) {
  const auto failure = [](const Series& t, double t_event) -> std::string {
    try {
      frequency_metrics(t, Series(t.size(), 1), {.t_event = t_event});
      return "";
    } catch (const Error& error) {
      return error.class_name();
    }
  };
  EXPECT_EQ(failure({0, 1}, 2), "ValueError");
  EXPECT_EQ(failure({0}, 0), "IndexError");
  EXPECT_EQ(failure({1, 1}, 0), "ZeroDivisionError");
}

// The rotor accelerates freely from 0.5526 to 1.3512 rad.
TEST(Frequency, CriticalClearingOfOneMachine) {
  const auto [angle, time] =
      critical_clearing_time_smib({.H = 3, .pm = 0.8, .e = 1.0668, .v = 1, .x_total = 0.7});
  EXPECT_NEAR(angle, 1.3512, 1e-4);
  EXPECT_NEAR(time, 0.1953, 1e-4);
  EXPECT_TRUE(std::isnan(
      critical_clearing_time_smib({.H = 3, .pm = 2, .e = 1, .v = 1, .x_total = 0.7}).time));
}

}  // namespace
