#include "loadflow/influence.h"

#include "base/groups.h"

Influence::Influence(const Network& network) {
  const SparseMatrix<Complex>& Y = network.admittanceMatrix;
  const int slack = network.busTable().slack().value_or(0);
  std::vector<int> parent(Y.size(), -1), depth(Y.size()), met = {slack};
  parent[slack] = slack;
  Groups meshes(Y.size());
  const auto close_mesh = [&](int a, int b) {
    for (a = meshes.of(a), b = meshes.of(b); a != b; a = meshes.of(a)) {
      if (depth[a] < depth[b]) std::swap(a, b);
      meshes.join(a, parent[a]);
    }
  };
  for (std::size_t k = 0; k < met.size(); ++k) {
    const int node = met[k];
    for (int place = Y.starts[node]; place < Y.starts[node + 1]; ++place) {
      const int next = Y.rows[place];
      if (next == 0 || next == node || next == parent[node]) continue;
      if (parent[next] >= 0) {
        close_mesh(node, next);
        continue;
      }
      parent[next] = node;
      depth[next] = depth[node] + 1;
      met.push_back(next);
    }
  }
  feeder_.resize(Y.size());
  for (int node = 0; node < Y.size(); ++node) mesh_.push_back(meshes.of(node));
  for (const int node : met) {
    if (mesh_[node] != node) continue;
    order_.push_back(node);
    feeder_[node] = mesh_[parent[node]];
  }
}

std::vector<std::size_t> Influence::most_urgent(const std::vector<Wish>& wishes) const {
  constexpr int none = -1;
  const auto first = [&wishes](int a, int b) {
    if (a == none || b == none) return std::max(a, b);
    const double more = wishes[a].urgency - wishes[b].urgency;
    return more > 0 || (more == 0 && a < b) ? a : b;
  };
  std::vector<int> before(mesh_.size(), none);
  for (int k = 0; k < static_cast<int>(wishes.size()); ++k) {
    int& own = before[mesh_[wishes[k].node]];
    own = first(own, k);
  }
  std::vector<int> behind = before;
  for (const int mesh : order_) before[mesh] = first(before[mesh], before[feeder_[mesh]]);
  for (auto mesh = order_.rbegin(); mesh != order_.rend(); ++mesh) {
    behind[feeder_[*mesh]] = first(behind[feeder_[*mesh]], behind[*mesh]);
  }
  std::vector<std::size_t> chosen;
  for (int k = 0; k < static_cast<int>(wishes.size()); ++k) {
    const int mesh = mesh_[wishes[k].node];
    if (first(before[mesh], behind[mesh]) == k) chosen.push_back(k);
  }
  return chosen;
}
