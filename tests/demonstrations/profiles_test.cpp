#include "demonstrations/profiles.h"

#include <gtest/gtest.h>

#include <numeric>

#include "base/error.h"

namespace {

using namespace profiles;

double sum(const Series& values) { return std::accumulate(values.begin(), values.end(), 0.0); }

TEST(Profiles, PhotovoltaicPower) {
  // 56.25 °C in the cells take 12.5 % off; 10 % and 3 % are lost.
  EXPECT_NEAR(pv_power(1000, 25), 0.875 * 0.9 * 0.97, 1e-12);
  EXPECT_NEAR(pv_power(800, 20), 0.8 * 0.92 * 0.9 * 0.97, 1e-12);
  EXPECT_EQ(pv_power(1000, 25, {.p_stc_kw = 100, .inverter_kva = 50}), 50);
  EXPECT_EQ(pv_power(1000, 25, {.inverter_kva = 0}), 0);
  EXPECT_EQ(pv_power(-10, 25), 0);
  EXPECT_EQ(pv_power(Series{0, 1000}, {25, 25}), (Series{0, pv_power(1000, 25)}));
}

TEST(Profiles, WindPower) {
  for (const auto& [speed, power] :
       {std::pair{-1.0, 0.0}, {3.0, 0.0}, {3.5, 0.015}, {12.0, 1.0}, {25.005, 0.5}, {26.0, 0.0}}) {
    EXPECT_NEAR(wind_power(speed), 0.94 * power, 1e-9) << speed;
  }
  // Thinner air: 10 m/s count as 9.3459 m/s.
  EXPECT_NEAR(wind_power(10, {.rho = 1}), 0.94 * (0.55 + 0.17 * 0.3459), 1e-5);
  EXPECT_EQ(wind_power(9, {.curve = {{0, 1}, {8, 1}}}), 0);
  EXPECT_NEAR(shear(5, 10, 30), 5.94559, 1e-5);
  EXPECT_THROW(shear(5, 10, 30, 0), Error);
}

TEST(Profiles, DaysOfWeatherAndLoad) {
  const Series sun = clear_sky_ghi();
  EXPECT_EQ(sun[5], 0);
  EXPECT_NEAR(sun[6], 119.86, 0.01);
  EXPECT_NEAR(sun[11], sun[12], 1e-9);
  EXPECT_NEAR(sum(sun), 7120, 5);
  EXPECT_NEAR(clear_sky_ghi({}, {12})[0], 929.71, 0.01);
  EXPECT_NEAR(sum(residential_load(100)), 1507, 1e-9);
  EXPECT_EQ(residential_load()[19], 1);
  EXPECT_EQ(residential_load(1, false)[13], 1);
  EXPECT_NEAR(ambient_temperature()[3], 22.043, 1e-3);
  EXPECT_NEAR(wind_speed_day()[14], 7.487, 1e-3);
  EXPECT_EQ(wind_speed_day(0.5)[7], 0);
}

TEST(Profiles, TypicalDaysOfAYear) {
  const TypicalDays days = typical_days();
  EXPECT_EQ(sum(days.weights), 365);
  EXPECT_NEAR(days.ghi[0][11], 701.1, 0.1);
  EXPECT_NEAR(days.ghi[4][11], 891.0, 0.1);
  EXPECT_NEAR(days.temp[0][0], 18.83, 0.01);
  EXPECT_EQ(days.wind.size(), 12u);
  const TypicalDays measured = typical_days({.ghi = {{1, 2}}});
  EXPECT_EQ(measured.ghi, (std::vector<Series>{{1, 2}}));
  EXPECT_EQ(measured.temp, days.temp);
}

}  // namespace
