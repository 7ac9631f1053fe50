#pragma once

#include <optional>
#include <vector>

#include "base/series.h"
#include "der/feeder/feeder.h"

/// What sun and wind yield, days of weather and load, and the typical days of a year. A day has one
/// value for each hour, taken at its middle in solar time.
namespace profiles {

struct PvArray {
  double p_stc_kw = 1;         ///< peak power at standard test conditions
  double gamma = -0.004;       ///< 1/°C, of the power
  double noct = 45;            ///< °C, nominal operating temperature of the cells
  double system_losses = 0.1;  ///< share of the DC power
  double inverter_eff = 0.97;
  std::optional<double> inverter_kva = {};  ///< cuts the power off; no limit when absent
};

/// AC power, kW, at an irradiance in the array's plane, W/m², and an air temperature, °C.
double pv_power(double g_poa, double t_amb, const PvArray& array = {});
Series pv_power(const Series& g_poa, const Series& t_amb, const PvArray& array = {});

/// Power of a usual wind turbine, per unit, at a wind speed, m/s. It stops above 25 m/s.
extern const der::Curve GENERIC_CURVE;

struct WindTurbine {
  double p_rated_kw = 1;
  der::Curve curve = GENERIC_CURVE;  ///< stands still above its last speed
  double rho = 1.225;                ///< kg/m³, density of the air
  double losses = 0.06;              ///< share of the power
};

/// Power, kW, at a wind speed at the height of the hub, m/s.
double wind_power(double v_hub, const WindTurbine& turbine = {});

/// The wind speed at the height of the hub, from one that was measured at another height; m and
/// m/s. `z0` is the roughness length of the ground. Throws a ValueError for a height that is not
/// above it.
double shear(double v_ref, double h_ref, double h_hub, double z0 = 0.03);

/// The middles of the hours of a day.
Series midpoints();

struct Sky {
  double lat_deg = 14.7;  ///< positive in the north
  double day_of_year = 80;
  double kt = 0.7;  ///< clearness index
};

/// Irradiance on level ground, W/m².
Series clear_sky_ghi(const Sky& sky = {}, const Series& hours = midpoints());

/// Load of homes, kW, highest at 19 h or else at 13 h.
Series residential_load(double peak_kw = 1, bool evening_peak = true);

/// Air temperature, °C, highest at 15 h.
Series ambient_temperature(double t_mean = 27, double amplitude = 5,
                           const Series& hours = midpoints());

/// Wind speed, m/s, highest at 15 h.
Series wind_speed_day(double v_mean = 6, double amplitude = 1.5, const Series& hours = midpoints());

/// A day for each month.
struct TypicalDays {
  std::vector<Series> ghi;   ///< W/m²
  std::vector<Series> temp;  ///< °C
  std::vector<Series> wind;  ///< m/s
  Series weights;            ///< days in the month
};

/// The given tables, and the climate of Dakar for each that is empty; its sun stands as at that
/// latitude.
TypicalDays typical_days(TypicalDays given = {}, double lat_deg = 14.7);

}  // namespace profiles
