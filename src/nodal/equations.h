#pragma once

#include <vector>

#include "base/complex.h"
#include "base/sparse.h"

enum class BusKind {
  None,  ///< the neutral, or a node that nothing joins to the slack
  PQ,
  PV,
  Slack,
};

/// A power that follows the magnitude v of a voltage: constant + by_voltage v + by_square v².
struct PowerLaw {
  Complex constant, by_voltage, by_square;

  Complex at(double v) const { return constant + (by_voltage + by_square * v) * v; }
  Complex slope(double v) const { return by_voltage + 2.0 * by_square * v; }
  bool follows_voltage() const { return by_voltage != 0.0 || by_square != 0.0; }
};

/// The equations of a load flow: at which voltages do the scheduled powers flow into the network?
/// Everything is per unit and indexed by node, the neutral being node 0.
///
/// Each voltage is per unit of the one that its node has without load. So 1 at the angle 0 is a
/// good start for every node, whatever transformers stand between it and the slack.
struct Equations {
  SparseMatrix<Complex> Y;    ///< holds its whole diagonal, and that alone of the neutral
  std::vector<int> diagonal;  ///< where it stands in Y
  std::vector<BusKind> kind;
  std::vector<int> pv_pq;  ///< nodes whose angle is free, ascending
  std::vector<int> pq;     ///< nodes whose magnitude is free, ascending

  /// Every bus is. Nothing else determines the voltages of an island; what a method made of it
  /// would be rounding.
  bool joined_to_slack = true;

  struct Following {
    int node;
    PowerLaw scheduled;
  };
  std::vector<Following> following;  ///< nodes whose scheduled power follows their voltage

  std::vector<Complex> voltage;
  // At the present voltages:
  std::vector<Complex> current;    ///< from each node into the network
  std::vector<Complex> power;      ///< the same
  std::vector<Complex> scheduled;  ///< what is supplied to each node

  Complex mismatch(int node) const { return scheduled[node] - power[node]; }

  /// Finds currents and powers at the present voltages.
  void evaluate();

  /// Whether a free voltage has fallen below this magnitude.
  bool falls_below(double magnitude) const;

  /// Turns the voltage of a node and changes its magnitude in proportion.
  void correct(int node, double angle, double relative_magnitude) {
    voltage[node] = times(voltage[node], unit_phasor(angle)) * (1 + relative_magnitude);
  }

 private:
  // Corrections are small, where a few terms of each series are exact.
  static Complex unit_phasor(double x) {
    if (!(std::abs(x) < 0.05)) return std::polar(1.0, x);
    const double x2 = x * x;
    return {1 - x2 * (1.0 / 2 - x2 * (1.0 / 24 - x2 * (1.0 / 720))),
            x * (1 - x2 * (1.0 / 6 - x2 * (1.0 / 120)))};
  }
};
