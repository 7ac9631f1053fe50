#pragma once

#include <optional>
#include <vector>

#include "base/sparse.h"

namespace der::rms {

/// A linear network solved again and again for new inputs at a few of its equations, its ports. The
/// solution is wanted at the same ports; the whole of it now and then.
class LinearNetwork {
 public:
  /// False when the matrix is singular.
  bool factor(int size, const std::vector<Entry<Complex>>& entries, std::vector<int> ports);

  std::vector<Complex> inputs;   ///< at the ports; all other right-hand sides are 0
  std::vector<Complex> outputs;  ///< the solution there

  void solve();
  /// The whole solution for the present inputs.
  const std::vector<Complex>& everywhere();

  /// The outputs that an input of 1 at one port gives.
  const std::vector<Complex>& response(int port);

 private:
  std::vector<int> ports_;
  std::optional<SparseSolver<Complex>> solver_;
  std::vector<Complex> solution_;
  std::vector<std::vector<Complex>> responses_;  // of each port, empty until it is wanted
  bool by_responses_ = false;
};

}  // namespace der::rms
