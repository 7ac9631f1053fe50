#include "nodal/newton_raphson.h"

#include <optional>

#include "base/block_solver.h"
#include "nodal/unloaded.h"

namespace {

/// Each node has an angle and a relative magnitude as unknowns, and the balances of active and
/// reactive power as equations. Where a bus holds one of its unknowns, the equation says that it
/// does not change; so the Jacobian keeps the pattern of the admittance matrix whatever the buses
/// are.
class NewtonRaphson : public Method {
 public:
  void analyse(const Equations& equations) override {
    jacobian_.resize(equations.Y.rows.size());
    solver_.emplace(equations.Y);
  }

  void start(const Equations&) override { has_corrected_ = false; }

  bool correct(Equations& equations) override {
    if (!equations.joined_to_slack) return false;
    fill_jacobian(equations);
    changes_.assign(equations.Y.size(), {});
    for (const int node : equations.pv_pq) changes_[node][0] = equations.mismatch(node).real();
    for (const int node : equations.pq) changes_[node][1] = equations.mismatch(node).imag();
    if (!solver_->solve(jacobian_, changes_)) return false;
    has_corrected_ = true;
    for (const int node : equations.pv_pq) {
      equations.correct(node, changes_[node][0], changes_[node][1]);
    }
    return true;
  }

  // Where the network carries the most that it can, the determinant changes its sign. Without loads
  // that is positive, but for networks with negative reactances.
  bool is_beyond_peak(const Equations& equations) override {
    if (!has_corrected_) return false;
    const bool is_negative = solver_->has_negative_determinant();
    if (!is_negative && !equations.falls_below(0.8)) return false;
    Equations unloaded = equations;
    if (!unload(unloaded)) return is_negative;
    unloaded.evaluate();
    fill_jacobian(unloaded);
    changes_.assign(equations.Y.size(), {});
    return solver_->solve(jacobian_, changes_) &&
           solver_->has_negative_determinant() != is_negative;
  }

  int max_corrections() const override { return 50; }
  const char* not_converged() const override {
    return "Newton-Raphson : pas de convergence en %d itérations";
  }
  const char* singular() const override { return "jacobien singulier : réseau mal conditionné"; }

 private:
  // With Sik = Vi conj(Yik Vk), the part of the power Si that depends on node k, the derivatives of
  // Si are -j Sik by the angle and Sik by the relative magnitude of another node k, and j (Si -
  // Sii) and Si + Sii by its own.
  void fill_jacobian(const Equations& equations) {
    const SparseMatrix<Complex>& Y = equations.Y;
    for (int column = 0; column < Y.size(); ++column) {
      const Complex v = equations.voltage[column];
      for (int k = Y.starts[column]; k < Y.starts[column + 1]; ++k) {
        const int row = Y.rows[k];
        const Complex S = times(equations.voltage[row], std::conj(times(Y.values[k], v)));
        Block block = {S.imag(), S.real(), -S.real(), S.imag()};
        if (row == column) {
          const double P = equations.power[row].real(), Q = equations.power[row].imag();
          block = {block[0] - Q, block[1] + P, block[2] + P, block[3] + Q};
        }
        hold(block, equations.kind[row], row == column ? 1 : 0);
        jacobian_[k] = block;
      }
    }
    for (const auto& [node, scheduled] : equations.following) {
      if (equations.kind[node] != BusKind::PQ) continue;
      const double v = std::abs(equations.voltage[node]);
      const Complex slope = scheduled.slope(v) * v;
      Block& block = jacobian_[equations.diagonal[node]];
      block[1] -= slope.real();
      block[3] -= slope.imag();
    }
  }

  static void hold(Block& block, BusKind kind, double same) {
    if (kind == BusKind::PQ) return;
    block[2] = 0;
    block[3] = same;
    if (kind == BusKind::PV) return;
    block[0] = same;
    block[1] = 0;
  }

  std::vector<Block> jacobian_;  ///< in the order of the admittance matrix
  std::vector<Pair> changes_;    ///< of angle and relative magnitude
  std::optional<BlockSolver> solver_;
  bool has_corrected_ = false;  ///< in this run
};

}  // namespace

std::unique_ptr<Method> newton_raphson::method() { return std::make_unique<NewtonRaphson>(); }
