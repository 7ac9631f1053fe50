#include "shortcircuit/neutral_side.h"

#include <algorithm>

#include "circuit/equipment.h"
#include "circuit/parts.h"

namespace {

bool is_source_or_bus(const Dipole& dipole) { return is_source(dipole) || dipole.isBus(); }

bool touches_neutral(const Dipole& dipole) {
  return dipole.portIn.numNode == 0 || dipole.portOut.numNode == 0;
}

bool is_between_parts(const Dipole& dipole) {
  return is_source_or_bus(dipole) && !touches_neutral(dipole);
}

/// What lines, transformers and closed switches join without passing the neutral.
struct Part {
  bool reaches_neutral = false;
  bool has_source = false;      ///< between it and the neutral
  std::vector<int> neighbours;  ///< the parts behind its other sources
  bool seen = false;
  bool is_return = false;
};

}  // namespace

bool is_source(const Dipole& dipole) {
  return (dipole.holdsVoltage() && equipment::var_kind(dipole) != equipment::VarKind::svc) ||
         dipole.isVoltageSource() || dipole.isCurrentSource();
}

NeutralSide::NeutralSide(const Network& network, const Port& fault) : network_(network) {
  const auto& dipoles = network.networkComponents;
  behind_source_.assign(2 * dipoles.size(), false);
  const auto is_such = [](const Dipole* dipole) { return is_between_parts(*dipole); };
  if (std::none_of(dipoles.begin(), dipoles.end(), is_such)) return;

  Groups groups = parts(network, [](const Dipole& dipole) {
    return !is_source_or_bus(dipole) && !touches_neutral(dipole) && !is_inf(dipole.Z());
  });
  std::vector<Part> found(2 * dipoles.size());  // by number of the group
  for (const Dipole* dipole : dipoles) {
    const int in = groups.of(place(dipole->portIn));
    const int out = groups.of(place(dipole->portOut));
    if (is_between_parts(*dipole)) {
      found[in].neighbours.push_back(out);
      found[out].neighbours.push_back(in);
    } else if (touches_neutral(*dipole)) {
      for (const int end : {in, out}) {
        found[end].reaches_neutral = true;
        found[end].has_source |= is_source(*dipole);
      }
    }
  }

  // From the fault through one source after the other, up to the neutral
  std::vector<int> reached{groups.of(place(fault))};
  found[reached.front()].seen = true;
  for (std::size_t k = 0; k < reached.size(); ++k) {
    for (const int number : found[reached[k]].neighbours) {
      Part& next = found[number];
      if (next.seen) continue;
      next.seen = true;
      next.is_return = next.reaches_neutral && !next.has_source;
      if (!next.reaches_neutral) reached.push_back(number);
    }
  }
  for (std::size_t k = 0; k < behind_source_.size(); ++k) {
    behind_source_[k] = found[groups.of(static_cast<int>(k))].is_return;
  }
}

bool NeutralSide::has(const Port& port) const {
  return port.numNode == 0 || behind_source_[place(*network_.portsAt(port).front())];
}
