#pragma once

#include <algorithm>
#include <array>
#include <string_view>

#include "base/complex.h"

/// Devices of a dynamic simulation. Their parameters are per unit of their own rating `s_mva`,
/// frequencies and speeds per unit of the nominal frequency, angles in radians, times in seconds.
/// Voltages, currents and powers that they exchange with the network are per unit of its base;
/// currents and powers are positive when a device delivers them. Phasors turn with the nominal
/// frequency.
///
/// Each kind has states that change continuously. All its parameters may change while the
/// simulation runs, and act from then on.
namespace der::rms {

/// What a device puts into the network at one moment.
struct Drive {
  Complex turn;   ///< e^(j angle) of the device's own angle
  Complex value;  ///< voltage behind its impedance, or the current that it injects
};

/// What the network makes of it.
struct Terminal {
  Complex V;  ///< of the bus
  Complex I;  ///< injected by the device
  Complex turn;
  bool limited = false;  ///< the current was shortened to the device's limit
};

/// How a device takes part in the load flow that precedes a simulation.
enum class Role {
  slack,  ///< holds voltage and angle of its bus
  PV,     ///< holds the voltage of its bus and delivers its active power
  PQ,     ///< delivers a power
};

/// Ties a device to the network. The simulator sets it.
struct Scale {
  double sr = 1;  ///< rating over the network's power base
  double wb = 0;  ///< nominal angular frequency, rad/s
};

/// Power and current that a device delivers, per unit of its rating.
inline std::array<double, 3> delivered(const Terminal& at, double sr) {
  const Complex S = times(at.V, std::conj(at.I)) / sr;
  return {S.real(), S.imag(), std::sqrt(std::norm(at.I)) / sr};
}

/// The value itself when it is no number; the upper limit when the limits cross.
inline double clip(double value, double low, double high) {
  return std::min(std::max(value, low), high);
}

/// The derivative of a state that stays at its limits until the derivative points back inside.
inline double held(double derivative, double state, double low, double high) {
  const bool outwards = (state >= high && derivative > 0) || (state <= low && derivative < 0);
  return outwards ? 0 : derivative;
}

}  // namespace der::rms
