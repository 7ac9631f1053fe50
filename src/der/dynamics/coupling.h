#pragma once

#include <memory>
#include <vector>

#include "base/block_solver.h"
#include "base/sparse.h"

namespace der::rms {

/// The equations of a network with their factors.
struct FactoredNetwork {
  explicit FactoredNetwork(SparseMatrix<Complex> equations)
      : matrix(std::move(equations)), solver(matrix) {}

  SparseMatrix<Complex> matrix;
  SparseSolver<Complex> solver;
};

/// How some ports of a network act on each other.
class Coupling {
 public:
  virtual ~Coupling() = default;

  /// The voltages that currents at the ports bring there.
  virtual void respond(const std::vector<Complex>& currents, std::vector<Complex>& voltages) = 0;

  /// Lets each port feed in a further current that follows its voltage: a slope times it, on real
  /// and imaginary part. False when the network is singular then.
  virtual bool set_slopes(const std::vector<Block>& slopes) = 0;
  /// As `respond`, with these further currents.
  virtual void respond_with_slopes(const std::vector<Complex>& currents,
                                   std::vector<Complex>& voltages) = 0;
};

/// Of the ports at these equations.
std::unique_ptr<Coupling> couple(std::shared_ptr<const FactoredNetwork> network,
                                 std::vector<int> ports);

}  // namespace der::rms
