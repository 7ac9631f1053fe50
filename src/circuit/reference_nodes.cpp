#include "circuit/reference_nodes.h"

namespace {

/// The parts of a network that branches join, and how many volts a volt at one node makes at
/// another.
class Parts {
 public:
  explicit Parts(int nodes) : nodes_(nodes) {
    for (int node = 0; node < nodes; ++node) nodes_[node].parent = node;
  }

  /// The number of the part that a node lies in.
  int of(int node) const { return top(node).first; }

  /// Joins two nodes of which, without current, a has `ratio` times the potential of b.
  void join(int a, int b, Complex ratio) {
    auto [lower, from_a] = top(a);
    auto [upper, from_b] = top(b);
    Complex between_tops = ratio * from_b / from_a;
    if (lower == upper) {
      // A smaller difference would hold the part so weakly that rounding decides its potential.
      constexpr double least_change = 1e-3;
      nodes_[upper].is_tied |= std::abs(between_tops - 1.0) > least_change;
      return;
    }
    if (nodes_[lower].size > nodes_[upper].size) {  // keeps the ways short
      std::swap(lower, upper);
      between_tops = 1.0 / between_tops;
    }
    nodes_[lower].parent = upper;
    nodes_[lower].ratio = between_tops;
    nodes_[upper].size += nodes_[lower].size;
    nodes_[upper].is_tied |= nodes_[lower].is_tied;
  }

  /// Whether transformers alone leave a part only one potential: around a loop, their ratios
  /// change it.
  bool is_tied(int node) const { return nodes_[of(node)].is_tied; }

 private:
  struct Node {
    int parent;
    Complex ratio = 1;  ///< of its potential to that of the parent
    int size = 1;       ///< of the part below it
    bool is_tied = false;
  };

  // The topmost node of the part, and the ratio of the node's potential to the one there.
  std::pair<int, Complex> top(int node) const {
    Complex ratio = 1;
    for (; nodes_[node].parent != node; node = nodes_[node].parent) ratio *= nodes_[node].ratio;
    return {node, ratio};
  }

  std::vector<Node> nodes_;
};

}  // namespace

std::vector<char> reference_nodes(const Network& network,
                                  const std::vector<Equivalent>& equivalents) {
  Parts parts(network.numNodes);
  for (const Branch& branch : network.branches) {
    const Equivalent& equivalent = equivalents[branch.branchNumber];
    if (equivalent.open || equivalent.hasCurrentSource) continue;
    parts.join(branch.nodeIn, *branch.nodeOut, equivalent.ratio);
  }
  std::vector<char> is_reference(network.numNodes, false);
  std::vector<char> has_reference(network.numNodes, false);
  const auto refer = [&](int node) { is_reference[node] = has_reference[parts.of(node)] = true; };
  for (const int ground : network.grounds) refer(ground);
  for (int node = 0; node < network.numNodes; ++node) {
    if (!has_reference[parts.of(node)] && !parts.is_tied(node)) refer(node);
  }
  return is_reference;
}
