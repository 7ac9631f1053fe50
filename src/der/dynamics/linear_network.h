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
  /// Adds to one input, and to the outputs what that brings.
  void add(int port, Complex input);

  /// The solution of one equation for the present inputs.
  Complex at(int equation);
  /// The whole solution.
  const std::vector<Complex>& everywhere();

  /// The outputs that an input of 1 at one port gives.
  const std::vector<Complex>& response(int port);

 private:
  const std::vector<Complex>& weights(int equation);

  std::vector<int> ports_;
  std::optional<SparseSolver<Complex>> solver_;
  std::vector<Complex> solution_;
  std::vector<std::vector<Complex>> responses_;            // of each port, empty until it is wanted
  std::unordered_map<int, std::vector<Complex>> weights_;  // of the inputs in single equations
  std::vector<double> matrix_;  // all responses, when they are added up; real, since a product with
                                // real numbers takes half the time
};

}  // namespace der::rms
