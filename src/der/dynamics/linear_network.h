#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "der/dynamics/coupling.h"

namespace der::rms {

/// A linear network solved again and again for new inputs at a few of its equations, its ports. The
/// solution is wanted at the same ports; elsewhere now and then.
class LinearNetwork {
 public:
  /// False when the matrix is singular.
  bool factor(int size, const std::vector<Entry<Complex>>& entries, std::vector<int> ports);

  std::vector<Complex> inputs;   ///< at the ports; all other right-hand sides are 0
  std::vector<Complex> outputs;  ///< the solution there

  void solve() { coupling_->respond(inputs, outputs); }
  /// The solution of one equation for the present inputs.
  Complex at(int equation);
  /// The whole solution.
  const std::vector<Complex>& everywhere();

  /// How some of the ports act on each other, until the network changes.
  std::unique_ptr<Coupling> couple(const std::vector<int>& ports) const;

 private:
  const std::vector<Complex>& weights(int equation);

  std::vector<int> ports_;
  std::shared_ptr<const FactoredNetwork> factored_;
  std::unique_ptr<Coupling> coupling_;  ///< of all ports
  std::vector<Complex> solution_;
  std::unordered_map<int, std::vector<Complex>> weights_;  ///< of the inputs in single equations
};

}  // namespace der::rms
