#pragma once

#include "der/dynamics/simulator.h"

namespace der::rms {

/// Holds the voltage of a bus with the taps of a transformer. When the voltage has been outside the
/// band for the first delay, the tap moves by one position, and then again after each next delay.
struct TapControl {
  int line;  ///< the transformer
  int bus;   ///< whose voltage it holds
  double vset = 1;
  double band = 0.02;      ///< whole width
  double delay = 30;       ///< s
  double delay_next = 10;  ///< s
  double pct = 1.25;       ///< change of the ratio from tap to tap, %
  int pos = 0;             ///< at the start; the ratio of the line belongs to it
  int pmin = -8;
  int pmax = 8;
  std::string name = "OLTC";
  bool primary = false;  ///< the bus stands at the side of the taps
};

/// Regulates from the start of the simulation on.
Event tap_control(const TapControl& control);

}  // namespace der::rms
