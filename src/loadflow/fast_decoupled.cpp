#include "loadflow/fast_decoupled.h"

#include "loadflow/method.h"

namespace {

/// The susceptances between some of the nodes, factorised.
class Susceptances {
 public:
  /// Keeps the factors while nodes and values stay.
  void set(const SparseMatrix<Complex>& Y, const std::vector<int>& nodes) {
    SparseMatrix<double> B = between(Y, nodes);
    const bool same_pattern = solver_ && B.starts == B_.starts && B.rows == B_.rows;
    if (same_pattern && B.values == B_.values) return;
    B_ = std::move(B);
    if (!same_pattern)
      solver_.emplace(B_, SparseSolver<double>::Options{.block_triangular = false});
    regular_ = solver_->factor(B_);
  }

  bool regular() const { return regular_; }
  void solve(std::vector<double>& right_side) const { solver_->solve(right_side); }

 private:
  static SparseMatrix<double> between(const SparseMatrix<Complex>& Y,
                                      const std::vector<int>& nodes) {
    std::vector<int> position(Y.size(), -1);
    for (std::size_t k = 0; k < nodes.size(); ++k) position[nodes[k]] = static_cast<int>(k);
    SparseMatrix<double> B;
    for (const int column : nodes) {
      for (int k = Y.starts[column]; k < Y.starts[column + 1]; ++k) {
        if (position[Y.rows[k]] < 0) continue;
        B.rows.push_back(position[Y.rows[k]]);
        B.values.push_back(Y.values[k].imag());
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
  void start(const Buses& buses) override {
    for_angles_.set(buses.Y, buses.pv_pq);
    for_magnitudes_.set(buses.Y, buses.pq);
  }

  // Both half-steps use the mismatches and magnitudes of the same state.
  bool correct(Buses& buses) override {
    if (!buses.joined_to_slack || !for_angles_.regular()) return false;
    std::vector<double> angles, magnitudes;
    for (const int node : buses.pv_pq) angles.push_back(buses.DP(node) / buses.V[node]);
    for (const int node : buses.pq) magnitudes.push_back(buses.DQ(node) / buses.V[node]);
    for_angles_.solve(angles);
    for (std::size_t k = 0; k < angles.size(); ++k) buses.angV[buses.pv_pq[k]] -= angles[k];
    if (!for_magnitudes_.regular()) return false;
    for_magnitudes_.solve(magnitudes);
    for (std::size_t k = 0; k < magnitudes.size(); ++k) buses.V[buses.pq[k]] -= magnitudes[k];
    for (const int node : buses.pv_pq) buses.update_phasor(node);
    return true;
  }

  const char* not_converged() const override {
    return "découplé rapide : pas de convergence en %d itérations";
  }
  const char* singular() const override { return "matrice B' ou B'' singulière"; }

 private:
  Susceptances for_angles_;      ///< B'
  Susceptances for_magnitudes_;  ///< B''
};

}  // namespace

LoadFlow fast_decoupled::solver(double precision, std::optional<int> maxIter) {
  return solver_by(std::make_unique<FastDecoupled>(), precision, maxIter);
}
