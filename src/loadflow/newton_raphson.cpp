#include "loadflow/newton_raphson.h"

#include "base/block_solver.h"
#include "loadflow/method.h"

namespace {

/// Each node has an angle and a relative magnitude as unknowns, and the balances of active and
/// reactive power as equations. Where a bus holds one of its unknowns, the equation says that it
/// does not change; so the Jacobian keeps the pattern of the admittance matrix whatever the buses
/// are.
class NewtonRaphson : public Method {
 public:
  void analyse(const Buses& buses) override {
    jacobian_.resize(buses.Y.rows.size());
    solver_.emplace(buses.Y);
  }

  bool correct(Buses& buses) override {
    if (!buses.joined_to_slack) return false;
    fill_jacobian(buses);
    std::vector<Pair> changes(buses.V.size());
    for (const int node : buses.pv_pq) changes[node][0] = buses.DP(node);
    for (const int node : buses.pq) changes[node][1] = buses.DQ(node);
    if (!solver_->solve(jacobian_, changes)) return false;
    for (const int node : buses.pv_pq) buses.angV[node] += changes[node][0];
    for (const int node : buses.pq) buses.V[node] *= 1 + changes[node][1];
    for (const int node : buses.pv_pq) buses.update_phasor(node);
    return true;
  }

  const char* not_converged() const override {
    return "Newton-Raphson : pas de convergence en %d itérations";
  }
  const char* singular() const override { return "jacobien singulier : réseau mal conditionné"; }

 private:
  // With Sik = Vi conj(Yik Vk), the part of the injection Si that depends on node k, the
  // derivatives of Si are -j Sik by the angle and Sik by the relative magnitude of another node k,
  // and j (Si - Sii) and Si + Sii by its own.
  void fill_jacobian(const Buses& buses) {
    const SparseMatrix<Complex>& Y = buses.Y;
    for (int column = 0; column < Y.size(); ++column) {
      for (int k = Y.starts[column]; k < Y.starts[column + 1]; ++k) {
        const int row = Y.rows[k];
        const Complex S = buses.phasor[row] * std::conj(Y.values[k] * buses.phasor[column]);
        Block& block = jacobian_[k] = {S.imag(), S.real(), -S.real(), S.imag()};
        if (row == column) {
          const double P = buses.P[row], Q = buses.Q[row];
          block = {block[0] - Q, block[1] + P, block[2] + P, block[3] + Q};
        }
        if (buses.kind[row] == BusKind::PQ) continue;
        const double same = row == column ? 1 : 0;
        block[2] = 0;
        block[3] = same;
        if (buses.kind[row] == BusKind::PV) continue;
        block[0] = same;
        block[1] = 0;
      }
    }
  }

  std::vector<Block> jacobian_;  ///< in the order of the admittance matrix
  std::optional<BlockSolver> solver_;
};

}  // namespace

LoadFlow newton_raphson::solver(double precision, std::optional<int> maxIter) {
  return solver_by(std::make_unique<NewtonRaphson>(), precision, maxIter);
}
