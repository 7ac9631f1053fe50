#include "shortcircuit/neutral_side.h"

#include <algorithm>

#include "circuit/contacts.h"
#include "circuit/equipment.h"
#include "circuit/parts.h"
#include "shortcircuit/earthing.h"

namespace {

bool is_source_or_bus(const Dipole& dipole) { return is_source(dipole) || dipole.isBus(); }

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

// A bus on the neutral, and the fault, are in the network even where a closed switch earths them.
NeutralSide::NeutralSide(const Network& network, const Port& fault) : network_(network) {
  const auto is_live = [](const Dipole& dipole) {
    return is_source_or_bus(dipole) && !earthing::is_earthing(dipole);
  };
  for (const char is_earthed : earthed_terminals(network, is_live, &fault)) {
    sides_.push_back(is_earthed ? Side::neutral : Side::network);
  }
  find_returns(fault);
}

void NeutralSide::find_returns(const Port& fault) {
  const auto& dipoles = network_.networkComponents;
  const auto is_such = [this](const Dipole* dipole) { return is_between_parts(*dipole); };
  if (std::none_of(dipoles.begin(), dipoles.end(), is_such)) return;

  Groups groups = parts(network_, [this](const Dipole& dipole) {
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
  for (std::size_t k = 0; k < sides_.size(); ++k) {
    if (found[groups.of(static_cast<int>(k))].is_return) sides_[k] = Side::behind_source;
  }
}

bool NeutralSide::touches_neutral(const Dipole& dipole) const {
  return is_neutral(dipole.portIn) || is_neutral(dipole.portOut);
}

bool NeutralSide::is_between_parts(const Dipole& dipole) const {
  return is_source_or_bus(dipole) && !touches_neutral(dipole);
}

NeutralSide::Side NeutralSide::side(const Port& port) const {
  return port.numNode == 0 ? Side::neutral : sides_[place(*network_.portsAt(port).front())];
}

bool NeutralSide::is_neutral(const Port& port) const { return side(port) == Side::neutral; }
bool NeutralSide::has(const Port& port) const { return side(port) != Side::network; }
