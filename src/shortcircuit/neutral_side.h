#pragma once

#include <vector>

#include "circuit/network.h"

/// Whether an element can hold a part of the network at its voltage.
bool is_source(const Dipole& dipole);

/// Where the neutral begins for a fault. A source may reach the neutral through a meter, a switch
/// or an impedance: what lies behind the source, seen from the fault, is on the neutral's side. So
/// these elements are no loads, which a fault leaves out.
class NeutralSide {
 public:
  NeutralSide(const Network& network, const Port& fault);

  /// Whether a junction is on the neutral or behind a source. Also for a terminal that has joined
  /// it since.
  bool has(const Port& port) const;

 private:
  const Network& network_;
  std::vector<char> behind_source_;  ///< by place of the terminal
};
