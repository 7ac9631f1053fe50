#include "circuit/reference_nodes.h"

namespace {

/// Islands of nodes that branches join, and how many volts a volt at one node makes at another.
class Islands {
 public:
  explicit Islands(int nodes) : links_(nodes) {
    for (int node = 0; node < nodes; ++node) links_[node].to = node;
  }

  /// The number of the island that a node lies in.
  int of(int node) { return link(node).to; }

  /// Joins two nodes of which, without current, a has `ratio` times the potential of b.
  void join(int a, int b, Complex ratio) {
    const Link from = link(a);
    const Link to = link(b);
    const Complex between_ends = ratio * to.ratio / from.ratio;
    // A smaller difference would hold the island so weakly that rounding decides its potential.
    constexpr double least_change = 1e-3;
    if (from.to != to.to) {
      links_[from.to].to = to.to;
      links_[from.to].ratio = between_ends;
      links_[to.to].is_tied |= links_[from.to].is_tied;
    } else if (std::abs(between_ends - 1.0) > least_change) {
      links_[to.to].is_tied = true;
    }
  }

  /// Whether transformers alone leave an island only one potential: around a loop, their ratios
  /// change it.
  bool is_tied(int node) { return links_[of(node)].is_tied; }

 private:
  struct Link {
    int to;
    Complex ratio = 1;  ///< of the node's potential to that at the other end
    bool is_tied = false;
  };

  // Leads straight to the island's first node from now on.
  Link link(int node) {
    while (links_[node].to != links_[links_[node].to].to) {
      const Link& next = links_[links_[node].to];
      links_[node].ratio *= next.ratio;
      links_[node].to = next.to;
    }
    return links_[node];
  }

  std::vector<Link> links_;
};

}  // namespace

std::vector<char> reference_nodes(const Network& network,
                                  const std::vector<Equivalent>& equivalents) {
  Islands islands(network.numNodes);
  for (const Branch& branch : network.branches) {
    const Equivalent& equivalent = equivalents[branch.branchNumber];
    if (equivalent.open || equivalent.hasCurrentSource) continue;
    islands.join(branch.nodeIn, *branch.nodeOut, equivalent.ratio);
  }
  std::vector<char> is_reference(network.numNodes, false);
  std::vector<char> has_reference(network.numNodes, false);
  const auto refer = [&](int node) { is_reference[node] = has_reference[islands.of(node)] = true; };
  for (const int ground : network.grounds) refer(ground);
  for (int node = 0; node < network.numNodes; ++node) {
    if (!has_reference[islands.of(node)] && !islands.is_tied(node)) refer(node);
  }
  return is_reference;
}
