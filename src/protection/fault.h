#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "circuit/lines.h"
#include "shortcircuit/result.h"

namespace protection {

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

  /// Whether the fault is on the junction of the terminal.
  bool is_at(const Port& terminal) const;

  /// What an ampere at one terminal is at another: transformers between them change its unit.
  double current_ratio(const Port& from, const Port& to) const {
    return network_.Un(from) / network_.Un(to);
  }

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

  /// The elements that make up a transformer: those that name it in trafoName, by Id, or else those
  /// that have its name, in the order of the network.
  const Dipoles& transformer(std::string_view name) const;

 private:
  using Groups = std::unordered_map<std::string, Dipoles>;
  static const Dipoles& group(const Groups& groups, std::string_view name);

  const Network& network_;
  const ElementValues& values_;
  const Port* faulted_;
  OrderedMap<std::string, Line> lines_;
  Groups transformers_, named_;
};

}  // namespace protection
