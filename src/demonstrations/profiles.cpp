/*
 * Makes up daily weather and load from short formulas and tables, and turns weather into the power
 * of photovoltaic arrays and wind turbines. The weather functions return one value for each hour
 * they are given, and the results can be fed straight into the power functions. typical_days()
 * combines the weather into a year of twelve days.
 */
#include "demonstrations/profiles.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/error.h"
#include "der/feeder/inverter.h"

namespace profiles {
namespace {

constexpr double pi = std::numbers::pi;
constexpr int months = 12;

double radians(double degrees) { return degrees * pi / 180; }

template <class Function>
Series of_hours(const Series& hours, Function value) {
  Series day(hours.size());
  std::transform(hours.begin(), hours.end(), day.begin(), value);
  return day;
}

double warmest_at_15h(double mean, double amplitude, double hour) {
  // The cosine peaks at hour 15 with mean + amplitude and is lowest twelve hours away, at hour 3.
  // The wind follows the same course.
  return mean + amplitude * std::cos(2 * pi * (hour - 15) / 24);
}

}  // namespace

// Pairs of wind speed and share of the rated power. The last two points make the stop beyond 25 a
// steep ramp, because values between points are interpolated.
const der::Curve GENERIC_CURVE = {{0, 0},    {3, 0},    {4, 0.03}, {5, 0.08},  {6, 0.16},
                                  {7, 0.26}, {8, 0.39}, {9, 0.55}, {10, 0.72}, {11, 0.88},
                                  {12, 1},   {25, 1},   {25.01, 0}};

double pv_power(double g_poa, double t_amb, const PvArray& array) {
  // The cell warms in proportion to the irradiance: with noct = 45, 1000 W/m² adds 25 / 800 × 1000
  // = 31.25 degrees to the air.
  const double cell = t_amb + (array.noct - 20) / 800 * g_poa;
  const double derating = 1 + array.gamma * (cell - 25);
  const double dc = array.p_stc_kw * g_poa / 1000 * derating * (1 - array.system_losses);
  // Keeps the power from going negative when heat drives the derating below zero.
  const double ac = std::max(dc * array.inverter_eff, 0.0);
  // Without a rating of the inverter the power is compared with itself and so stays unlimited.
  return std::min(ac, array.inverter_kva.value_or(ac));
}

Series pv_power(const Series& g_poa, const Series& t_amb, const PvArray& array) {
  // The shorter series sets the length, so neither is read past its end.
  Series power(std::min(g_poa.size(), t_amb.size()));
  for (std::size_t k = 0; k < power.size(); ++k) power[k] = pv_power(g_poa[k], t_amb[k], array);
  return power;
}

// The curve holds for air of 1.225 kg/m³; thinner air counts as a slower wind.
double wind_power(double v_hub, const WindTurbine& turbine) {
  // Wind power grows with density times the cube of speed, hence the cube root: at rho = 1.0, 10
  // m/s counts as 9.35.
  const double v = v_hub * std::cbrt(turbine.rho / 1.225);
  if (v > turbine.curve.back().v) return 0;
  return der::interp_curve(v, turbine.curve) * turbine.p_rated_kw * (1 - turbine.losses);
}

double shear(double v_ref, double h_ref, double h_hub, double z0) {
  // Written as a negation so that NaN is refused too. The condition also keeps both logarithms
  // positive.
  if (!(z0 > 0 && h_ref > z0 && h_hub > z0)) {
    throw value_error("vent : les hauteurs doivent dépasser la longueur de rugosité");
  }
  // The logarithmic profile: 5 m/s at 10 m with z0 = 0.03 gives about 6.4 m/s at 50 m.
  return v_ref * std::log(h_hub / z0) / std::log(h_ref / z0);
}

Series midpoints() {
  Series hours(24);
  for (std::size_t hour = 0; hour < hours.size(); ++hour) hours[hour] = hour + 0.5;
  return hours;
}

// What falls on level ground outside the atmosphere, times the clearness index.
Series clear_sky_ghi(const Sky& sky, const Series& hours) {
  const double latitude = radians(sky.lat_deg);
  // Zero on day 81, where 284 + 81 = 365 completes the turn, and close to its greatest value of
  // 23.45° on day 172.
  const double declination = radians(23.45) * std::sin(2 * pi * (284 + sky.day_of_year) / 365);
  const double distance = 1 + 0.033 * std::cos(2 * pi * sky.day_of_year / 365);
  return of_hours(hours, [&](double hour) {
    // The sun turns 15° an hour and stands highest at 12, so hours are solar time: 9 gives -45°.
    const double turned = radians(15 * (hour - 12));
    const double height = std::sin(latitude) * std::sin(declination) +
                          std::cos(latitude) * std::cos(declination) * std::cos(turned);
    return sky.kt * 1367 * distance * std::max(height, 0.0);
  });
}

Series residential_load(double peak_kw, bool evening_peak) {
  Series load = {0.45, 0.4,  0.38, 0.37, 0.38, 0.45, 0.6,  0.65, 0.6,  0.55, 0.55, 0.6,
                 0.65, 0.62, 0.6,  0.62, 0.7,  0.82, 0.95, 1.0,  0.98, 0.88, 0.72, 0.55};
  // Moves everything six hours earlier, so the peak at hour 19 lands at hour 13 and the first six
  // values close the day.
  if (!evening_peak) std::rotate(load.begin(), load.begin() + 6, load.end());
  for (double& value : load) value *= peak_kw;
  return load;
}

Series ambient_temperature(double t_mean, double amplitude, const Series& hours) {
  return of_hours(hours, [&](double hour) { return warmest_at_15h(t_mean, amplitude, hour); });
}

Series wind_speed_day(double v_mean, double amplitude, const Series& hours) {
  // An amplitude above the mean would otherwise give negative speeds at night.
  return of_hours(
      hours, [&](double hour) { return std::max(warmest_at_15h(v_mean, amplitude, hour), 0.0); });
}

TypicalDays typical_days(TypicalDays given, double lat_deg) {
  constexpr double t_mean[months] = {22, 21, 22, 22, 23, 26, 28, 28, 28, 28, 26, 24};
  constexpr double v_mean[months] = {6.4, 6.7, 6.9, 6.6, 6.0, 5.0, 4.2, 3.8, 3.9, 4.3, 5.2, 6.0};
  TypicalDays days = std::move(given);
  // The days of each month, 365 in all; they replace weights that came with `given`.
  days.weights = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  // Noted before the loop, because after the first month the series are no longer empty and the
  // other eleven would be skipped.
  const bool needs_sun = days.ghi.empty();
  const bool needs_air = days.temp.empty();
  const bool needs_wind = days.wind.empty();
  for (int month = 0; month < months; ++month) {
    if (needs_sun) {
      // The clearness runs from 0.62 in January up to about 0.68 in mid-year and back to 0.62 in
      // December.
      const double kt = 0.62 + 0.06 * std::sin(pi * month / 11);
      // A day near the middle of the month: 15 for January, 349.4 for December.
      days.ghi.push_back(
          clear_sky_ghi({.lat_deg = lat_deg, .day_of_year = 15 + 30.4 * month, .kt = kt}));
    }
    if (needs_air) days.temp.push_back(ambient_temperature(t_mean[month], 4));
    if (needs_wind) days.wind.push_back(wind_speed_day(v_mean[month], 1.2));
  }
  return days;
}

}  // namespace profiles
