#include "der/dynamics/linear_network.h"

namespace der::rms {

bool LinearNetwork::factor(int size, const std::vector<Entry<Complex>>& entries,
                           std::vector<int> ports) {
  const SparseMatrix<Complex> matrix(size, entries);
  solver_.emplace(matrix);
  ports_ = std::move(ports);
  inputs.assign(ports_.size(), 0);
  outputs.assign(ports_.size(), 0);
  responses_.assign(ports_.size(), {});
  solution_.assign(size, 0);
  if (!solver_->factor(matrix)) return false;
  // A few responses are added up in less time than the network takes to be solved.
  by_responses_ = ports_.size() * ports_.size() < 10 * static_cast<std::size_t>(size) + 50;
  for (std::size_t port = 0; by_responses_ && port < ports_.size(); ++port) {
    response(static_cast<int>(port));
  }
  return true;
}

void LinearNetwork::solve() {
  if (!by_responses_) {
    everywhere();
    for (std::size_t k = 0; k < ports_.size(); ++k) outputs[k] = solution_[ports_[k]];
    return;
  }
  std::fill(outputs.begin(), outputs.end(), 0);
  for (std::size_t port = 0; port < ports_.size(); ++port) {
    const Complex input = inputs[port];
    const std::vector<Complex>& response = responses_[port];
    for (std::size_t k = 0; k < outputs.size(); ++k) outputs[k] += times(response[k], input);
  }
}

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

}  // namespace der::rms
