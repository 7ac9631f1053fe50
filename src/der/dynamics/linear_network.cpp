#include "der/dynamics/linear_network.h"

namespace der::rms {

bool LinearNetwork::factor(int size, const std::vector<Entry<Complex>>& entries,
                           std::vector<int> ports) {
  ports_ = std::move(ports);
  inputs.assign(ports_.size(), 0);
  outputs.assign(ports_.size(), 0);
  weights_.clear();
  const auto network = std::make_shared<FactoredNetwork>(SparseMatrix<Complex>(size, entries));
  if (!network->solver.factor(network->matrix)) return false;
  factored_ = network;
  coupling_ = rms::couple(factored_, ports_);
  return true;
}

Complex LinearNetwork::at(int equation) {
  const std::vector<Complex>& weight = weights(equation);
  Complex sum = 0;
  for (std::size_t port = 0; port < inputs.size(); ++port) sum += times(weight[port], inputs[port]);
  return sum;
}

const std::vector<Complex>& LinearNetwork::everywhere() {
  solution_.assign(factored_->matrix.size(), 0);
  for (std::size_t port = 0; port < ports_.size(); ++port) solution_[ports_[port]] += inputs[port];
  factored_->solver.solve(solution_);
  return solution_;
}

std::unique_ptr<Coupling> LinearNetwork::couple(const std::vector<int>& ports) const {
  std::vector<int> equations;
  for (const int port : ports) equations.push_back(ports_[port]);
  return rms::couple(factored_, std::move(equations));
}

// A row of the inverse matrix is a column of the adjoint's, conjugate.
const std::vector<Complex>& LinearNetwork::weights(int equation) {
  std::vector<Complex>& weights = weights_[equation];
  if (weights.empty()) {
    std::vector<Complex> row(factored_->matrix.size());
    row[equation] = 1;
    factored_->solver.solve_adjoint(row);
    for (const int port : ports_) weights.push_back(std::conj(row[port]));
  }
  return weights;
}

}  // namespace der::rms
