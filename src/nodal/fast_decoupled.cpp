#include "nodal/fast_decoupled.h"

#include <optional>

namespace {

/// The susceptances between some of the nodes, factorised.
class Susceptances {
 public:
  /// Keeps the factors while nodes and values stay.
  void set(const Equations& equations, const std::vector<int>& nodes, bool with_slopes) {
    SparseMatrix<double> B = between(equations, nodes, with_slopes);
    const bool same_pattern = solver_ && B.starts == B_.starts && B.rows == B_.rows;
    if (same_pattern && B.values == B_.values) return;
    B_ = std::move(B);
    if (!same_pattern) {
      solver_.emplace(B_, SparseSolver<double>::Options{.block_triangular = false});
    }
    regular_ = solver_->factor(B_);
  }

  bool regular() const { return regular_; }
  void solve(std::vector<double>& right_side) const { solver_->solve(right_side); }

 private:
  static SparseMatrix<double> between(const Equations& equations, const std::vector<int>& nodes,
                                      bool with_slopes) {
    const SparseMatrix<Complex>& Y = equations.Y;
    std::vector<int> position(Y.size(), -1);
    for (std::size_t k = 0; k < nodes.size(); ++k) position[nodes[k]] = static_cast<int>(k);
    std::vector<double> slope(Y.size());
    if (with_slopes) {
      for (const auto& [node, scheduled] : equations.following) {
        slope[node] = scheduled.slope(std::abs(equations.voltage[node])).imag();
      }
    }
    SparseMatrix<double> B;
    for (const int column : nodes) {
      for (int k = Y.starts[column]; k < Y.starts[column + 1]; ++k) {
        if (position[Y.rows[k]] < 0) continue;
        B.rows.push_back(position[Y.rows[k]]);
        B.values.push_back(Y.values[k].imag() + (Y.rows[k] == column ? slope[column] : 0));
      }
      B.starts.push_back(static_cast<int>(B.rows.size()));
    }
    return B;
  }

  SparseMatrix<double> B_;
  std::optional<SparseSolver<double>> solver_;
  bool regular_ = false;
};

class FastDecoupled : public Method {
 public:
  void start(const Equations& equations) override {
    for_angles_.set(equations, equations.pv_pq, false);
    for_magnitudes_.set(equations, equations.pq, true);
  }

  // Both half-steps use the mismatches and magnitudes of the same state.
  bool correct(Equations& equations) override {
    if (!equations.joined_to_slack || !for_angles_.regular()) return false;
    std::vector<double> angles, magnitudes;
    for (const int node : equations.pv_pq) {
      angles.push_back(equations.mismatch(node).real() / std::abs(equations.voltage[node]));
    }
    for (const int node : equations.pq) {
      magnitudes.push_back(equations.mismatch(node).imag() / std::abs(equations.voltage[node]));
    }
    for_angles_.solve(angles);
    for (std::size_t k = 0; k < angles.size(); ++k) {
      equations.correct(equations.pv_pq[k], -angles[k], 0);
    }
    if (!for_magnitudes_.regular()) return false;
    for_magnitudes_.solve(magnitudes);
    for (std::size_t k = 0; k < magnitudes.size(); ++k) {
      const int node = equations.pq[k];
      equations.correct(node, 0, -magnitudes[k] / std::abs(equations.voltage[node]));
    }
    return true;
  }

  int max_corrections() const override { return 100; }
  const char* not_converged() const override {
    return "découplé rapide : pas de convergence en %d itérations";
  }
  const char* singular() const override { return "matrice B' ou B'' singulière"; }

 private:
  Susceptances for_angles_;      ///< B'
  Susceptances for_magnitudes_;  ///< B''
};

}  // namespace

std::unique_ptr<Method> fast_decoupled::method() { return std::make_unique<FastDecoupled>(); }
