#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "der/feeder/feeder.h"

namespace der {

/// Finds the numbers of buses by name. The records of a feeder mostly stand in the order of its
/// buses, so the bus behind the last one found is tried before the index.
class BusFinder {
 public:
  explicit BusFinder(const Feeder& feeder) : buses_(feeder.buses) {}

  std::optional<int> find(const std::string& name) {
    if (next_ == buses_.size() || buses_.begin()[next_].first != name) {
      const auto place = buses_.place(name);
      if (!place) return std::nullopt;
      next_ = *place;
    }
    return static_cast<int>(next_++);
  }

 private:
  const OrderedMap<std::string, Bus>& buses_;
  std::size_t next_ = 0;
};

/// The feeder as a tree that its source feeds. It refers to the records of the feeder, which must
/// outlive it unchanged. Buses are numbered in their order in the feeder; branches are the lines,
/// then the transformers.
struct FeederTree {
  using Branch = std::variant<const Line*, const Transformer*>;

  /// Throws a LoadFlowError when the feeder is no such tree, feeds a transformer from its
  /// secondary, or has a bus that no phase reaches.
  explicit FeederTree(const Feeder& feeder);

  std::vector<std::string> names;
  std::vector<int> order;  ///< buses from the source on, each behind the one that feeds it
  std::vector<std::optional<int>> parent_branch;  ///< what feeds each bus; absent for the source
  std::vector<std::optional<int>> parent;         ///< the bus at its other end
  std::vector<Branch> branches;
  /// The phases of each bus that reach it over the conductors of the lines before it, at least one.
  std::vector<PhaseMask> phases;

 private:
  void find_phases(const Feeder& feeder);
};

/// What a branch is called: its name, or its two buses.
std::string name_of(const FeederTree::Branch& branch);

}  // namespace der
