#include "der/dynamics/linear_network.h"

#include <Eigen/Core>

namespace der::rms {
namespace {

// Real and imaginary parts as numbers of their own.
Eigen::Map<Eigen::VectorXd> parts(std::vector<Complex>& values) {
  return {reinterpret_cast<double*>(values.data()), 2 * std::ssize(values)};
}

Complex product(const std::vector<Complex>& a, const std::vector<Complex>& b) {
  Complex sum = 0;
  for (std::size_t k = 0; k < a.size(); ++k) sum += times(a[k], b[k]);
  return sum;
}

}  // namespace

bool LinearNetwork::factor(int size, const std::vector<Entry<Complex>>& entries,
                           std::vector<int> ports) {
  const SparseMatrix<Complex> matrix(size, entries);
  solver_.emplace(matrix);
  ports_ = std::move(ports);
  inputs.assign(ports_.size(), 0);
  outputs.assign(ports_.size(), 0);
  responses_.assign(ports_.size(), {});
  weights_.clear();
  matrix_.clear();
  solution_.assign(size, 0);
  if (!solver_->factor(matrix)) return false;
  // A few responses are added up in less time than the network takes to be solved.
  if (ports_.size() * ports_.size() < 10 * static_cast<std::size_t>(size) + 50) {
    for (std::size_t port = 0; port < ports_.size(); ++port) {
      const std::vector<Complex>& column = response(static_cast<int>(port));
      for (const Complex z : column) matrix_.insert(matrix_.end(), {z.real(), z.imag()});
      for (const Complex z : column) matrix_.insert(matrix_.end(), {-z.imag(), z.real()});
    }
  }
  return true;
}

void LinearNetwork::solve() {
  if (matrix_.empty()) {
    everywhere();
    for (std::size_t k = 0; k < ports_.size(); ++k) outputs[k] = solution_[ports_[k]];
    return;
  }
  const Eigen::Index size = 2 * std::ssize(ports_);
  parts(outputs).noalias() =
      Eigen::Map<const Eigen::MatrixXd>(matrix_.data(), size, size) * parts(inputs);
}

void LinearNetwork::add(int port, Complex input) {
  inputs[port] += input;
  const std::vector<Complex>& effects = response(port);
  for (std::size_t k = 0; k < outputs.size(); ++k) outputs[k] += times(effects[k], input);
}

Complex LinearNetwork::at(int equation) { return product(weights(equation), inputs); }

const std::vector<Complex>& LinearNetwork::everywhere() {
  std::fill(solution_.begin(), solution_.end(), 0);
  for (std::size_t k = 0; k < ports_.size(); ++k) solution_[ports_[k]] += inputs[k];
  solver_->solve(solution_);
  return solution_;
}

const std::vector<Complex>& LinearNetwork::response(int port) {
  std::vector<Complex>& response = responses_[port];
  if (response.empty()) {
    std::vector<Complex> solution(solution_.size());
    solution[ports_[port]] = 1;
    solver_->solve(solution);
    for (const int at : ports_) response.push_back(solution[at]);
  }
  return response;
}

// A row of the inverse matrix is a column of the adjoint's, conjugate.
const std::vector<Complex>& LinearNetwork::weights(int equation) {
  std::vector<Complex>& weights = weights_[equation];
  if (weights.empty()) {
    std::vector<Complex> row(solution_.size());
    row[equation] = 1;
    solver_->solve_adjoint(row);
    for (const int port : ports_) weights.push_back(std::conj(row[port]));
  }
  return weights;
}

}  // namespace der::rms
