#pragma once

#include <optional>
#include <unordered_map>
#include <vector>

#include "base/sparse.h"

namespace der::rms {

/// A linear network solved again and again for new inputs at a few of its equations, its ports. The
/// solution is wanted at the same ports; elsewhere now and then.
class LinearNetwork {
 public:
  /// False when the matrix is singular.
  bool factor(int size, const std::vector<Entry<Complex>>& entries, std::vector<int> ports);

  std::vector<Complex> inputs;   ///< at the ports; all other right-hand sides are 0
  std::vector<Complex> outputs;  ///< the solution there

  void solve();
  /// The solution of one equation for the present inputs.
  Complex at(int equation);
  /// The whole solution.
  const std::vector<Complex>& everywhere();

 private:
  void find_responses();
  const std::vector<Complex>& weights(int equation);

  std::vector<int> ports_;
  std::optional<SparseSolver<Complex>> solver_;
  std::vector<double> responses_;  ///< of few ports: what each does to every other
  std::vector<Complex> solution_;
  std::unordered_map<int, std::vector<Complex>> weights_;  ///< of the inputs in single equations
};

}  // namespace der::rms
