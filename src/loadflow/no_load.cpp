#include "loadflow/no_load.h"

#include <unordered_map>

namespace {

/// The transformers of a network, by the nodes between which they stand.
class Transformers {
 public:
  explicit Transformers(const Network& network) : nodes_(network.numNodes) {
    if (!network.hasTransformers) return;
    for (const Branch& branch : network.branches) {
      const Complex ratio = branch.equivalent().ratio;
      if (ratio == 1.0 || !branch.nodeOut) continue;
      ratios_.emplace(key(branch.nodeIn, *branch.nodeOut), 1.0 / ratio);
      ratios_.emplace(key(*branch.nodeOut, branch.nodeIn), ratio);
    }
  }

  /// Voltage of a node, given that of its neighbour.
  Complex across(Complex voltage, int from, int to) const {
    if (ratios_.empty()) return voltage;
    const auto found = ratios_.find(key(from, to));
    return found == ratios_.end() ? voltage : voltage * found->second;
  }

 private:
  std::int64_t key(int from, int to) const { return std::int64_t{from} * nodes_ + to; }

  int nodes_;
  std::unordered_map<std::int64_t, Complex> ratios_;
};

}  // namespace

// Walks from that node over everything that conducts.
std::vector<Complex> no_load_voltages(const Network& network, int node, Complex voltage) {
  const Transformers transformers(network);
  const SparseMatrix<Complex>& Y = network.admittanceMatrix;
  std::vector<Complex> voltages(network.numNodes);
  std::vector<int> reached;
  reached.reserve(network.numNodes);
  reached.push_back(node);
  voltages[node] = voltage;
  for (std::size_t k = 0; k < reached.size(); ++k) {
    const int from = reached[k];
    for (int place = Y.starts[from]; place < Y.starts[from + 1]; ++place) {
      const int to = Y.rows[place];
      if (to == 0 || voltages[to] != 0.0) continue;
      voltages[to] = transformers.across(voltages[from], from, to);
      reached.push_back(to);
    }
  }
  return voltages;
}
