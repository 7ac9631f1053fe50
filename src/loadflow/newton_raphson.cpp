#include "loadflow/newton_raphson.h"

#include "loadflow/method.h"

namespace {

/// The unknowns are angles and relative magnitudes, those of one bus side by side in the order of
/// the nodes. Then the entries of the Jacobian follow one another as those of the admittance matrix
/// do.
class NewtonRaphson : public Method {
 public:
  void start(const Buses& buses) override {
    if (jacobian_.size() > 0 && buses.kind == kind_ && buses.Y.starts == starts_ &&
        buses.Y.rows == rows_) {
      return;
    }
    kind_ = buses.kind;
    starts_ = buses.Y.starts;
    rows_ = buses.Y.rows;
    analyse(buses);
  }

  bool correct(Buses& buses) override {
    if (!buses.joined_to_slack) return false;
    fill(buses);
    if (!solver_->factor(jacobian_)) return false;
    std::vector<double> increments(jacobian_.size());
    for (const int node : buses.pv_pq) increments[angle_[node]] = buses.DP(node);
    for (const int node : buses.pq) increments[angle_[node] + 1] = buses.DQ(node);
    solver_->solve(increments);
    for (const int node : buses.pv_pq) buses.angV[node] += increments[angle_[node]];
    for (const int node : buses.pq) buses.V[node] *= 1 + increments[angle_[node] + 1];
    for (const int node : buses.pv_pq) buses.update_phasor(node);
    return true;
  }

  const char* not_converged() const override {
    return "Newton-Raphson : pas de convergence en %d itérations";
  }
  const char* singular() const override { return "jacobien singulier : réseau mal conditionné"; }

 private:
  int unknowns(int node) const {
    return kind_[node] == BusKind::PQ ? 2 : kind_[node] == BusKind::PV ? 1 : 0;
  }

  void analyse(const Buses& buses) {
    angle_.assign(kind_.size(), 0);
    int size = 0;
    for (const int node : buses.pv_pq) {
      angle_[node] = size;
      size += unknowns(node);
    }
    jacobian_ = {};
    for (const int column : buses.pv_pq) {
      for (int unknown = 0; unknown < unknowns(column); ++unknown) {
        for (int k = starts_[column]; k < starts_[column + 1]; ++k) {
          for (int i = 0; i < unknowns(rows_[k]); ++i) {
            jacobian_.rows.push_back(angle_[rows_[k]] + i);
          }
        }
        jacobian_.starts.push_back(static_cast<int>(jacobian_.rows.size()));
      }
    }
    jacobian_.values.resize(jacobian_.rows.size());
    solver_.emplace(jacobian_, SparseSolver<double>::Options{.block_triangular = false});
  }

  // With Sik = Vi conj(Yik Vk), the part of the injection Si that comes from node k, the
  // derivatives of Si are -j Sik by the angle and Sik by the relative magnitude of another node k,
  // and j (Si - Sii) and Si + Sii by its own.
  void fill(const Buses& buses) {
    for (const int column : buses.pv_pq) {
      double* by_angle = &jacobian_.values[jacobian_.starts[angle_[column]]];
      double* by_magnitude =
          unknowns(column) == 2 ? &jacobian_.values[jacobian_.starts[angle_[column] + 1]] : nullptr;
      for (int k = starts_[column]; k < starts_[column + 1]; ++k) {
        const int row = rows_[k];
        if (unknowns(row) == 0) continue;
        const Complex part =
            buses.phasor[row] * std::conj(buses.Y.values[k] * buses.phasor[column]);
        Complex angle(part.imag(), -part.real());
        Complex magnitude = part;
        if (row == column) {
          const Complex S(buses.P[row], buses.Q[row]);
          angle += Complex(-S.imag(), S.real());
          magnitude += S;
        }
        *by_angle++ = angle.real();
        if (unknowns(row) == 2) *by_angle++ = angle.imag();
        if (!by_magnitude) continue;
        *by_magnitude++ = magnitude.real();
        if (unknowns(row) == 2) *by_magnitude++ = magnitude.imag();
      }
    }
  }

  std::vector<BusKind> kind_;
  std::vector<int> starts_, rows_;  ///< pattern of the admittance matrix
  std::vector<int> angle_;          ///< place of each node's angle; its magnitude follows
  SparseMatrix<double> jacobian_;
  std::optional<SparseSolver<double>> solver_;
};

}  // namespace

LoadFlow newton_raphson::solver(double precision, std::optional<int> maxIter) {
  return solver_by(std::make_shared<NewtonRaphson>(), precision, maxIter);
}
