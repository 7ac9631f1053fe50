#pragma once

#include <array>
#include <optional>
#include <vector>

#include "base/complex.h"

namespace der::flisr {

/// What a part of the grid draws as long as no switch in it moves. This depends on nothing but the
/// voltage of the node that feeds it, and follows it smoothly: a polynomial through a few load
/// flows of the part tells it to a billionth.
class Equivalent {
 public:
  static constexpr int reach = 2;          ///< load flows either side of the middle
  static constexpr double spacing = 0.01;  ///< between their voltages, pu
  using Powers = std::array<Complex, 2 * reach + 1>;

  /// `powers` are those drawn at the voltages around `middle`, the lowest first, kVA.
  Equivalent(double middle, const Powers& powers);

  Complex power(double v_pu) const;  ///< kVA

 private:
  double middle_;
  Powers differences_;
};

/// A part of the grid in normal operation.
struct Part {
  int edge;  ///< that feeds it
  int head;  ///< its node there
  Equivalent equivalent;
  /// Voltages of the node that feeds it between which it keeps its limits as in normal operation.
  double lowest;
  double highest;
};

struct Parts {
  std::vector<Part> all;
  std::vector<std::optional<int>> of_node;  ///< their places in the list above
};

/// The parts that a load flow need not look into; none of them unless told.
class KeptParts {
 public:
  KeptParts() = default;
  explicit KeptParts(const Parts& parts) : parts_(&parts), is_kept_(parts.all.size(), true) {}

  /// The part that begins where an edge reaches a node; null when there is none.
  const Part* behind(int edge, int node) const {
    const std::optional<int> part = parts_ ? parts_->of_node[node] : std::nullopt;
    return part && is_kept_[*part] && parts_->all[*part].edge == edge ? &parts_->all[*part]
                                                                      : nullptr;
  }

  /// The part on which the node lies, if any.
  void drop_at(int node) {
    if (const std::optional<int> part = parts_->of_node[node]) is_kept_[*part] = false;
  }

 private:
  const Parts* parts_ = nullptr;
  std::vector<bool> is_kept_;
};

}  // namespace der::flisr
