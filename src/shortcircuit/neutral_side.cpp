#include "shortcircuit/neutral_side.h"

#include <algorithm>
#include <utility>

#include "circuit/contacts.h"
#include "circuit/equipment.h"
#include "circuit/parts.h"
#include "machines/dfig.h"
#include "shortcircuit/earthing.h"

namespace {

bool is_source_or_bus(const Dipole& dipole) { return is_source(dipole) || dipole.isBus(); }

/// What lines, transformers and closed switches join without passing the neutral.
struct Part {
  struct Neighbour {
    int part;
    bool is_star_point;  ///< where the three phases of a machine meet
  };
  bool reaches_neutral = false;
  bool has_source = false;            ///< between it and the neutral
  bool is_held = false;               ///< at the neutral's potential by a contact or an impedance
  std::vector<Neighbour> neighbours;  ///< behind its other sources
  bool seen = false;
  bool is_return = false;
};

// Earthing devices and surge capacitors at a star point carry no current of a symmetrical fault.
bool holds_potential(const Dipole& dipole) {
  return !is_source_or_bus(dipole) && !dipole.C && !is_inf(dipole.Z());
}

}  // namespace

bool is_source(const Dipole& dipole) {
  return (dipole.holdsVoltage() && dipole.equipment != Equipment::svc) ||
         dipole.isVoltageSource() || dipole.isCurrentSource();
}

// A bus on the neutral, and the fault, are in the network even where a closed switch earths them.
NeutralSide::NeutralSide(const Network& network, const Port& fault) : network_(network) {
  const auto is_live = [](const Dipole& dipole) {
    return is_source_or_bus(dipole) && dipole.equipment != Equipment::earthing;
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
      found[in].neighbours.push_back({out, dipole->isBus()});
      found[out].neighbours.push_back({in, dipole->isBus()});
    } else if (touches_neutral(*dipole)) {
      for (const int end : {in, out}) {
        found[end].reaches_neutral = true;
        found[end].has_source |= is_source(*dipole);
        found[end].is_held |= holds_potential(*dipole);
      }
    }
  }

  // From the fault through one source after the other, up to the neutral or a star point
  std::vector<int> reached{groups.of(place(fault))};
  found[reached.front()].seen = true;
  for (std::size_t k = 0; k < reached.size(); ++k) {
    for (const auto& [number, is_star_point] : found[reached[k]].neighbours) {
      Part& next = found[number];
      if (next.seen) continue;
      next.seen = true;
      const bool is_end = next.reaches_neutral || is_star_point;
      next.is_return = is_end && !next.has_source;
      if (!is_end) reached.push_back(number);
    }
  }
  for (std::size_t k = 0; k < sides_.size(); ++k) {
    const Part& part = found[groups.of(static_cast<int>(k))];
    if (part.is_return) sides_[k] = part.is_held ? Side::held : Side::loose;
  }
  find_loose_star_points();
}

// Several machines may share one.
void NeutralSide::find_loose_star_points() {
  Groups points = contact_points(network_);
  std::vector<char> is_known(sides_.size());
  for (const Dipole* dipole : network_.networkComponents) {
    if (!dipole->isBus() || !is_between_parts(*dipole)) continue;
    for (const Port* port : {&dipole->portIn, &dipole->portOut}) {
      if (side(*port) != Side::loose) continue;
      const int point = points.of(place(*port));
      if (!std::exchange(is_known[point], true)) loose_star_points_.push_back(port);
    }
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
