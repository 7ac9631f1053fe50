#pragma once

#include <vector>

#include "circuit/network.h"

/// Whose steps concern whom: equipment feels what moves between it and the slack, behind it or in
/// its own mesh, and hardly what moves on another feeder.
class Influence {
 public:
  /// The admittance matrix of the network must be filled.
  explicit Influence(const Network& network);

  /// Equipment on a node that wants to move.
  struct Wish {
    int node;
    double urgency;
  };
  /// Those that no other one concerns that is more urgent, or as urgent and earlier in the list.
  std::vector<std::size_t> most_urgent(const std::vector<Wish>& wishes) const;

 private:
  std::vector<int> mesh_;   ///< of each node: the node of its mesh that lies nearest to the slack
  std::vector<int> order_;  ///< the meshes, each behind the one through which it is fed
  std::vector<int>
      feeder_;  ///< of each mesh: the one through which it is fed; its own for the first
};
