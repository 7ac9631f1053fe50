#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "der/feeder.h"

namespace der {

/// The feeder as a tree that its source feeds. It refers to the records of the feeder, which must
/// outlive it unchanged. Buses are numbered in their order in the feeder; branches are the lines,
/// then the transformers.
struct Topology {
  using Branch = std::variant<const Line*, const Transformer*>;

  /// Throws a LoadFlowError when the feeder is no such tree, or feeds a transformer from its
  /// secondary.
  explicit Topology(const Feeder& feeder);

  std::vector<std::string> names;
  std::vector<int> order;  ///< buses from the source on, each behind the one that feeds it
  std::vector<std::optional<int>> parent_branch;  ///< what feeds each bus; absent for the source
  std::vector<std::optional<int>> parent;         ///< the bus at its other end
  std::vector<Branch> branches;
};

}  // namespace der
