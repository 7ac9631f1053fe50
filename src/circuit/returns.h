#pragma once

#include <optional>
#include <vector>

#include "circuit/network.h"

/// A conducting element or source between two junctions.
struct DipoleConnection {
  const Dipole* dipole;
  int in, out;  ///< junctions of its terminals
};

/// An ideal transformer refers the voltages of both its sides to one return. Where no neutral is
/// drawn, that is the terminal of the sources that lies on the side of the load, whichever way they
/// are drawn. Finds the junction of the return of every separate circuit that has transformers and
/// sources, and not the neutral.
std::vector<int> find_returns(int junctions, const std::vector<DipoleConnection>& connections,
                              std::optional<int> neutral);

/// The current sources whose current finds no way back to them: behind an open switch, for example,
/// or into a part of the circuit that is joined to them by nothing else. No state of the circuit is
/// right then. Parts with transformers don't count, since their returns take the difference.
std::vector<const Dipole*> sources_without_return(const Network& network);
