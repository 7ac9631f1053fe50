#pragma once

#include "der/dispatch/dispatch.h"

/// When vehicles are plugged in, and what they charge. The horizon is a circle: who is plugged in
/// at its end still is at its start.
namespace der::dispatch {

/// The steps of one stay, in their order.
using Window = std::vector<int>;

/// One window for each day on which vehicles arrive within the horizon of T steps of dt hours.
std::vector<Window> ev_windows(int T, double dt, double arrival_h, double departure_h);

/// Energies of a whole fleet, kWh.
struct EVTargets {
  double e0;  ///< on arrival
  double e1;  ///< wanted at departure, as far as the charging points can give it
};

EVTargets ev_targets(const EVFleet& fleet, int n_steps, double dt);

/// What the fleet draws at each step when it charges at full power from arrival on, kW.
Series ev_uncontrolled(const EVFleet& fleet, int T, double dt);

}  // namespace der::dispatch
