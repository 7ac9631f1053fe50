#pragma once

#include <vector>

#include "circuit/network.h"

/// Whether an element can hold a part of the network at its voltage.
bool is_source(const Dipole& dipole);

/// Where the neutral begins for a fault. Closed switches and meters on the neutral belong to it. A
/// source may also reach it through an impedance or an earthing device: what lies behind the
/// source, seen from the fault, is on the neutral's side. So these elements are no loads, which a
/// fault leaves out.
class NeutralSide {
 public:
  NeutralSide(const Network& network, const Port& fault);

  // Both also hold for a terminal that has joined the junction since.
  /// Whether nothing but contacts lies between a junction and the neutral.
  bool is_neutral(const Port& port) const;
  /// Whether a junction is on the neutral or behind a source.
  bool has(const Port& port) const;

 private:
  enum class Side : char { network, behind_source, neutral };

  void find_returns(const Port& fault);
  bool touches_neutral(const Dipole& dipole) const;
  bool is_between_parts(const Dipole& dipole) const;
  Side side(const Port& port) const;

  const Network& network_;
  std::vector<Side> sides_;  ///< by place of the terminal
};
