#pragma once

#include <cmath>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "circuit/dipole.h"

/// Equipment that keeps a voltage inside a dead band by moving one step at a time. Voltages are per
/// unit of the nominal one.
struct SteppedRegulator {
  Dipole* d = nullptr;
  std::string name;
  int pos = 0;             ///< present position
  int pmin = 0, pmax = 0;  ///< end stops
  bool automatic = false;  ///< regulates; otherwise it stays where it is
  int effect = 1;          ///< +1 when a higher position raises the voltage, -1 when it lowers it
  double vset = 1;         ///< middle of the band
  double band = 0;         ///< full width of the band
  int part = 0;            ///< of the network; what moves in another one doesn't concern it
  double v = NAN;          ///< this voltage after the last converged load flow
  bool pumps = false;      ///< its next step led back to positions already computed

  double lo() const { return vset - band / 2; }
  double hi() const { return vset + band / 2; }

  struct Move {
    int step = 0;    ///< direction that brings the voltage back; 0 at an end stop
    double gap = 0;  ///< distance of the voltage from the band
  };
  Move move() const;

  /// The voltage lies outside the band and no position is left to bring it back.
  bool is_stuck() const;
};

/// Whether an entry of the equipment data asks for regulation ("voltage", "auto" or "v").
bool asks_to_regulate(const Dipole& dipole, std::string_view key);

/// In each part of the network, moves the regulator whose voltage lies farthest outside its band,
/// one step for each load flow, until nothing is left to move, or one pumps: its next step leads
/// back to positions already computed, or there have been more moves than take all regulators
/// across their ranges `crossings` times. `run` computes the present positions and reads the
/// voltages. Where it finds none, the result is false. The regulators, sorted by part, end on the
/// positions of the last run.
bool regulate(const std::vector<SteppedRegulator*>& regulators, int crossings,
              const std::function<bool()>& run);
