#pragma once

#include "base/groups.h"
#include "circuit/network.h"

/// The place of a terminal in lists over all terminals of a network.
inline int place(const Port& port) {
  const Dipole& dipole = port.owner();
  return 2 * dipole.number + (&port == &dipole.portOut);
}

/// Groups of terminals, by their place, that meet in a junction or are joined by elements that pass
/// the test. The network's nodes must have been found.
template <class Passes>
Groups parts(const Network& network, Passes passes) {
  Groups parts(2 * static_cast<int>(network.networkComponents.size()));
  for (const Dipole* dipole : network.networkComponents) {
    for (const Port* port : {&dipole->portIn, &dipole->portOut}) {
      parts.join(place(*port), place(*network.portsAt(*port).front()));
    }
    if (passes(*dipole)) parts.join(place(dipole->portIn), place(dipole->portOut));
  }
  return parts;
}
