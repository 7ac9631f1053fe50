#include "der/dispatch/ev_charging.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"

namespace der::dispatch {
namespace {

constexpr double day = 24;

/// From 0 up to a day.
double hour_of_day(double hour) {
  const double rest = std::fmod(hour, day);
  return rest < 0 ? rest + day : rest;
}

}  // namespace

std::vector<Window> ev_windows(int T, double dt, double arrival_h, double departure_h) {
  if (!(dt > 0 && dt <= day)) throw value_error("véhicules : pas de temps de 0 à 24 h attendu");
  if (!std::isfinite(arrival_h) || !std::isfinite(departure_h)) {
    throw value_error("véhicules : heure d'arrivée ou de départ indéfinie");
  }
  double stay = hour_of_day(departure_h - arrival_h);
  if (stay == 0) stay = day;
  // Halves round to the even step.
  const int steps =
      static_cast<int>(std::clamp(std::nearbyint(stay / dt), 1.0, std::max(1.0, 1.0 * T)));
  const double end = T * dt - 1e-6;  // an arrival at the end belongs to the next horizon
  std::vector<Window> windows;
  for (double hour = hour_of_day(arrival_h); hour < end; hour += day) {
    const int first = static_cast<int>(std::nearbyint(hour / dt));
    Window& window = windows.emplace_back(steps);
    for (int k = 0; k < steps; ++k) window[k] = (first + k) % T;
  }
  return windows;
}

EVTargets ev_targets(const EVFleet& fleet, int n_steps, double dt) {
  const double e0 = fleet.n * fleet.e_kwh * fleet.soc_arr;
  const double reachable = e0 + fleet.n * fleet.p_kw * fleet.eta * n_steps * dt;
  return {e0, std::min(fleet.n * fleet.e_kwh * fleet.soc_dep, reachable)};
}

Series ev_uncontrolled(const EVFleet& fleet, int T, double dt) {
  Series profile(T);
  for (const Window& window : ev_windows(T, dt, fleet.arrival_h, fleet.departure_h)) {
    const auto [e0, e1] = ev_targets(fleet, static_cast<int>(window.size()), dt);
    double missing = e1 - e0;
    for (const int t : window) {
      if (!(missing > 1e-9)) break;
      const double power = std::min(fleet.n * fleet.p_kw, missing / (fleet.eta * dt));
      profile[t] += power;
      missing -= power * fleet.eta * dt;
    }
  }
  return profile;
}

}  // namespace der::dispatch
