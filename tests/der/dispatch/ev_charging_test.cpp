#include "der/dispatch/ev_charging.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "base/error.h"

namespace {

using namespace der::dispatch;

// Steps one after the other from `first` on, back to 0 behind the last one.
Window run(int first, int length, int T) {
  Window window;
  for (int k = 0; k < length; ++k) window.push_back((first + k) % T);
  return window;
}

TEST(EvWindows, FollowTheHoursOfTheDay) {
  struct Case {
    int T;
    double dt, arrival, departure;
    std::vector<Window> windows;
  };
  const Case cases[] = {
      {24, 1, 18, 7, {run(18, 13, 24)}},
      {48, 1, 18, 7, {run(18, 13, 48), run(42, 13, 48)}},
      {12, 1, 18, 7, {}},
      {0, 1, 18, 7, {}},
      {30, 1, 2, 20, {run(2, 18, 30), run(26, 18, 30)}},
      {24, 1, 8, 8, {run(8, 24, 24)}},
      {6, 1, 2, 20, {run(2, 6, 6)}},
      {96, 0.25, 18, 7, {run(72, 52, 96)}},
      // Halves go to the even step, and every stay takes one.
      {24, 1, 18.5, 7, {run(18, 12, 24)}},
      {24, 1, 19.5, 7, {run(20, 12, 24)}},
      {24, 1, 18, 18.2, {run(18, 1, 24)}},
      // The last half step belongs to the first step, and 24 h and -1 h are hours of the day too.
      {24, 1, 23.75, 7, {run(0, 7, 24)}},
      {24, 1, 24, 7, {run(0, 7, 24)}},
      {24, 1, -1, 31, {run(23, 8, 24)}},
      {48, 1, 23.75, 7, {run(24, 7, 48), run(0, 7, 48)}},
      // 72 thirds of an hour are a day, whatever their sum is off by.
      {72, 1.0 / 3, 0, 1, {run(0, 3, 72)}},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(ev_windows(c.T, c.dt, c.arrival, c.departure), c.windows)
        << c.T << " steps, " << c.arrival << " to " << c.departure;
  }
}

TEST(EvWindows, RefuseWhatIsNoTime) {
  for (const double dt : Series{0, -1, 25, NAN}) EXPECT_THROW(ev_windows(24, dt, 18, 7), Error);
  EXPECT_THROW(ev_windows(24, 1, NAN, 7), Error);
  EXPECT_THROW(ev_windows(24, 1, 18, INFINITY), Error);
}

// 10 vehicles of 50 kWh come with 30 % and want 90 %: 300 kWh, 326.1 kWh with the losses.
TEST(EvUncontrolled, ChargesAtFullPowerUntilItsTarget) {
  EVFleet fleet;
  EXPECT_DOUBLE_EQ(ev_targets(fleet, 13, 1).e0, 150);
  EXPECT_DOUBLE_EQ(ev_targets(fleet, 13, 1).e1, 450);
  Series profile = ev_uncontrolled(fleet, 24, 1);
  for (int t = 18; t < 22; ++t) EXPECT_EQ(profile[t], 74);
  EXPECT_NEAR(profile[22], 27.68 / 0.92, 1e-9);
  EXPECT_NEAR(std::accumulate(profile.begin(), profile.end(), 0.0), 300 / 0.92, 1e-9);

  fleet.p_kw = 3;  // goes on past the end of the day
  profile = ev_uncontrolled(fleet, 24, 1);
  EXPECT_EQ(profile[3], 30);
  EXPECT_NEAR(profile[4], 24 / 0.92, 1e-9);
  EXPECT_EQ(profile[17], 0);

  fleet = {.arrival_h = 2, .departure_h = 20};  // two stays share steps
  profile = ev_uncontrolled(fleet, 30, 1);
  EXPECT_NEAR(profile[0], 27.68 / 0.92, 1e-9);
  EXPECT_EQ(profile[5], 74);
  EXPECT_EQ(profile[26], 74);

  for (const EVFleet& idle : {EVFleet{.soc_dep = 0.2}, EVFleet{.n = 0}, EVFleet{.eta = 0}}) {
    EXPECT_EQ(ev_uncontrolled(idle, 24, 1), Series(24));
  }
}

}  // namespace
