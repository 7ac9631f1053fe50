#include "nodal/unloaded.h"

#include <algorithm>

bool unload(Equations& equations) {
  SparseMatrix<Complex> Y = equations.Y;
  for (const auto& [node, scheduled] : equations.following) {
    Y.values[equations.diagonal[node]] -= std::conj(scheduled.by_square);
  }
  std::vector<Complex> voltages = equations.voltage;
  for (const int node : equations.pq) voltages[node] = 0;
  const auto is_free = [&](int node) { return equations.kind[node] == BusKind::PQ; };
  for (int column = 0; column < Y.size(); ++column) {
    for (int k = Y.starts[column]; k < Y.starts[column + 1]; ++k) {
      if (!is_free(Y.rows[k])) Y.values[k] = Y.rows[k] == column ? 1 : 0;
    }
  }
  SparseSolver<Complex> solver(Y);
  if (!solver.factor(Y)) return false;
  solver.solve(voltages);
  if (!std::ranges::all_of(voltages, [](Complex v) { return is_finite(v); })) return false;
  equations.voltage = std::move(voltages);
  return true;
}
