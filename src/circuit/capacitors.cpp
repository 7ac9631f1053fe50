#include "circuit/capacitors.h"

#include <set>
#include <utility>

#include "circuit/parts.h"

const Dipole* capacitor_in_series(const Network& network) {
  if (network.f != 0) return nullptr;
  Groups conducting = parts(network, [](const Dipole& dipole) { return !is_inf(dipole.Z()); });
  Groups linked = conducting;  // by capacitors, too
  std::set<std::pair<const Port*, const Port*>> ends;
  for (const Dipole* dipole : network.networkComponents) {
    if (!dipole->C || std::isinf(dipole->R)) continue;
    const int in = place(dipole->portIn), out = place(dipole->portOut);
    if (conducting.of(in) == conducting.of(out)) continue;
    const bool is_first = ends.insert(std::minmax(network.portsAt(dipole->portIn)[0],
                                                  network.portsAt(dipole->portOut)[0]))
                              .second;
    if (!is_first) continue;  // beside another one
    if (linked.of(in) == linked.of(out)) return dipole;
    linked.join(in, out);
  }
  return nullptr;
}
