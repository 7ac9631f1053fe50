#pragma once

#include <string>
#include <vector>

#include "circuit/network.h"

/// What the elements of a drawn network are in its positive (1), negative (2) and zero (0)
/// sequence.
namespace sequence_element {

/// What the impedances depend on besides the element.
struct Conditions {
  int sequence = 1;
  bool minimum = false;                ///< the smallest short-circuit current is wanted
  double tolerance = 0.06;             ///< of a low voltage, as a fraction
  std::vector<std::string>& missing0;  ///< receives the series elements without zero-sequence data
};

/// How an element lies: between two points of the network, from one of them to the neutral, or
/// with both ends on the neutral's side.
enum class Layout { network, shunt, neutral };

struct Site {
  Layout layout;
  double Un;  ///< nominal voltage there, kV line to line
};

/// Turns a dipole with its drawn values into what it is in a sequence, with its sources off. Which
/// side of a transformer is earthed is left to the caller, and so are the devices that earth a
/// neutral: the zero sequence finds them open.
void prepare(Dipole& dipole, const Site& site, const Conditions& conditions);

}  // namespace sequence_element
