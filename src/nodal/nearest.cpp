#include "nodal/nearest.h"

#include <functional>
#include <queue>

// Dijkstra's shortest ways from all of them at once.
void follow_nearest(const SparseMatrix<Complex>& Y, const std::vector<int>& held,
                    std::vector<double>& values) {
  using Way = std::pair<double, int>;  // its length, and where it leads
  std::priority_queue<Way, std::vector<Way>, std::greater<>> ways;
  std::vector<double> shortest(Y.size(), INF);
  const auto reach = [&](int node, double length) {
    if (!(length < shortest[node])) return false;
    shortest[node] = length;
    ways.emplace(length, node);
    return true;
  };
  for (const int node : held) reach(node, 0);
  while (!ways.empty()) {
    const auto [length, node] = ways.top();
    ways.pop();
    if (length > shortest[node]) continue;
    for (int k = Y.starts[node]; k < Y.starts[node + 1]; ++k) {
      const int next = Y.rows[k];
      if (next == node) continue;
      if (reach(next, length + 1 / std::abs(Y.values[k]))) values[next] = values[node];
    }
  }
}
