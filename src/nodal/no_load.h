#pragma once

#include <functional>
#include <vector>

#include "base/complex.h"
#include "base/groups.h"

/// What joins two nodes: an ideal transformer at the end a, and an admittance behind it. Without
/// current the voltage of a is `ratio` times that of b.
struct Joint {
  int a, b;
  Complex ratio = 1;
  Complex y = 1;  ///< infinite for a joint without impedance
};

/// A node whose voltage is known.
struct Held {
  int node;
  Complex voltage;
};

/// The parts of a network that joints connect.
Groups parts_of(int nodes, const std::vector<Joint>& joints);

/// Of these sources the first in each part.
std::vector<Held> first_in_each(Groups& parts, const std::vector<Held>& sources);

/// The voltages of a network without load. Each part of it is fed by the first of the sources that
/// stands in it; parts without any have 0. Where the ratios around a loop do not agree, such as
/// those of transformers on unlike taps side by side, balancing currents flow, and the voltages are
/// those that the admittances give.
std::vector<Complex> no_load_voltages(int nodes, const std::vector<Joint>& joints,
                                      const std::vector<Held>& sources);

/// The nominal voltage that is about so many times as high as another.
using NominalTimes = std::function<double(double voltage, double ratio)>;

/// Nominal voltages, passed on from where they are known. Where several ways lead to a node, joints
/// with a high y come first, and of these the ratios nearest to 1.
std::vector<double> nominal_voltages(int nodes, std::vector<Joint> joints,
                                     const std::vector<Held>& known, const NominalTimes& times);
