#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "circuit/lines.h"
#include "circuit/parts.h"
#include "shortcircuit/result.h"

namespace protection {

/// Whether an element leaves the point where it stands a mere joint, at which nothing is taken or
/// fed and from which nothing leads on: a switch, a meter, what carries faults only, a capacitance
/// to earth, and whatever is open or cut off.
bool is_accessory(const Dipole& dipole);

/// What the devices of a network may look at when a fault has been computed. Read only, and built
/// once for all of them.
class Fault {
 public:
  using Dipoles = std::vector<const Dipole*>;

  Fault(const Network& network, const ShortCircuitResult& computed, const ElementValues& values);

  const ShortCircuitResult& result;

  const FaultValues& values(const Dipole& dipole) const { return values_[dipole.number]; }

  /// A terminal on the faulted junction; null when the network has none.
  const Port* terminal() const { return faulted_; }

  /// Whether the fault is on the junction of the terminal, or just a meter lies between them.
  bool is_at(const Port& terminal) const;

  /// Whether a terminal lies between some elements: at least two of them meet there. Isolators may
  /// stand between them where nothing else does.
  bool is_between(const Dipoles& elements, const Port& terminal) const;

  /// Whether the fault lies between this end of an element and the breaker of a differential relay
  /// that has the element's name in the setting. Isolators, meters and loads may stand there, too.
  bool is_before_relay(const Port& end, std::string_view setting, std::string_view name) const;

  /// Whether the fault lies between this end of an element and a switch, the only other thing that
  /// the element meets there.
  bool is_before_switch(const Port& end) const;

  /// Whether a current at a terminal is more than this share of the one that the fault carries; the
  /// usual share is what rounding leaves where none flows. A fault without current, in an isolated
  /// network, has no part: what flows then feeds loads or comes from converters.
  bool feeds(Complex current, const Port& terminal, double current_of_fault,
             double share = 1e-5) const;

  /// Whether the fault draws current through a breaker from the first port to the second, 1, or the
  /// other way, -1. 0 where it draws next to none: what flows there comes from converters, or from
  /// the cables of a healthy feeder.
  int direction(const Dipole& breaker) const;

  /// Null when the network has no such line.
  const Line* line(std::string_view name) const;

  /// The terminals at which a line ends that branches; none where it has only two ends.
  std::vector<const Port*> ends_of_branches(const Line& line) const;

  /// The elements that make up a transformer: those that name it in trafoName, by Id, or else those
  /// that have its name, in the order of the network.
  const Dipoles& transformer(std::string_view name) const;

 private:
  using Groups = std::unordered_map<std::string, Dipoles>;
  static const Dipoles& group(const Groups& groups, std::string_view name);

  /// What only contacts part, as far as some switches, and what of it stands around the fault.
  struct Surroundings {
    std::vector<int> points;    ///< by place of the terminal
    std::vector<int> elements;  ///< by point: how many stand there, or lead on from there
    int fault = -1;             ///< its point; none when the network has no such terminal
    Dipoles switches;           ///< where it ends
    int loads = 0, others = 0;  ///< of its elements

    int point(const Port& terminal) const { return points[place(terminal)]; }
    bool has(const Port& terminal) const { return point(terminal) == fault; }
  };
  template <class Ends>
  Surroundings surroundings(Ends ends) const;

  const Network& network_;
  const ElementValues& values_;
  const Port* faulted_;
  const Surroundings point_;  ///< up to the next switches
  const Surroundings bay_;    ///< up to the breakers of differential relays
  OrderedMap<std::string, Line> lines_;
  Groups transformers_, named_;
};

}  // namespace protection
