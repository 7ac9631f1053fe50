#include "base/groups.h"
#include "base/texts.h"
#include "circuit/mutual.h"
#include "circuit/network.h"

namespace {

// The lowest node of every island is its reference, at 0 V. Current sources join no islands.
std::vector<char> reference_nodes(const Network& network,
                                  const std::vector<Equivalent>& equivalents) {
  Groups islands(network.numNodes);
  for (const Branch& branch : network.branches) {
    const Equivalent& equivalent = equivalents[branch.branchNumber];
    if (!equivalent.open && !equivalent.hasCurrentSource)
      islands.join(branch.nodeIn, *branch.nodeOut);
  }
  std::vector<char> is_reference(network.numNodes, false);
  std::vector<char> seen(network.numNodes, false);
  for (int node = 0; node < network.numNodes; ++node) {
    char& island = seen[islands.of(node)];
    is_reference[node] = !island;
    island = true;
  }
  return is_reference;
}

/// The equations of modified nodal analysis. Unknowns are the potentials of the nodes that are no
/// references and the currents of the ideal branches.
class Equations {
 public:
  explicit Equations(const std::vector<char>& is_reference) : position_(is_reference.size(), -1) {
    for (std::size_t node = 0; node < is_reference.size(); ++node) {
      if (!is_reference[node]) position_[node] = size_++;
    }
    right_side_.resize(size_);
  }

  int size() const { return size_; }

  /// Position of a node's potential and of its current balance; -1 for a reference.
  int of_node(int node) const { return position_[node]; }

  int add_unknown() {
    right_side_.emplace_back();
    return size_++;
  }

  void add(int row, int column, Complex value) {
    if (row >= 0 && column >= 0) entries_.push_back({row, column, value});
  }
  void add_right_side(int row, Complex value) {
    if (row >= 0) right_side_[row] += value;
  }

  /// The solution, or nothing when there is none that can be trusted.
  std::optional<std::vector<Complex>> solve() const {
    constexpr double singular = 1e14;
    const SparseMatrix<Complex> matrix(size_, entries_);
    SparseSolver<Complex> solver(matrix);
    if (!solver.factor(matrix) || solver.condition_exceeds(singular, matrix)) return std::nullopt;
    std::vector<Complex> solution = right_side_;
    solver.solve(solution);
    for (const Complex x : solution) {
      if (!is_finite(x)) return std::nullopt;
    }
    return solution;
  }

 private:
  std::vector<int> position_;
  int size_ = 0;
  std::vector<Entry<Complex>> entries_;
  std::vector<Complex> right_side_;
};

std::string first_name(const Branch& branch) { return branch.chain.front().dipole->text(); }

// False when a value of the element is no number, or infinite where that does not open it.
bool is_usable(const Dipole& dipole) {
  if (dipole.isVoltageSource() && !is_finite(dipole.Ephasor())) return false;
  if (dipole.isCurrentSource() && !is_finite(dipole.Jphasor())) return false;
  const Complex Z = dipole.Z();
  return is_finite(Z) || Z == Z_OPEN;
}

// What makes the circuit impossible before any equation is written.
std::string find_fault(const std::vector<Branch>& branches,
                       const std::vector<Equivalent>& equivalents) {
  for (const Branch& branch : branches) {
    for (const Branch::Link& link : branch.chain) {
      if (!is_usable(*link.dipole)) {
        return texts::format("valeur inutilisable pour le calcul (%s)", {link.dipole->text()});
      }
    }
  }
  for (const Branch& branch : branches) {
    if (equivalents[branch.branchNumber].currentSourcesConflict) {
      return texts::format("sources de courant différentes en série (branche %s)",
                           {first_name(branch)});
    }
  }
  for (const Branch& branch : branches) {
    const Equivalent& equivalent = equivalents[branch.branchNumber];
    if (equivalent.isIdeal() && branch.isSelfLoop() && std::abs(equivalent.Eeq) > 0) {
      return texts::format("source de tension court-circuitée (%s)", {first_name(branch)});
    }
  }
  return {};
}

void add_branch(Equations& equations, const Branch& branch, const Equivalent& equivalent) {
  if (!branch.portOut || (equivalent.open && !equivalent.hasCurrentSource)) return;
  const int a = equations.of_node(branch.nodeIn);
  const int c = equations.of_node(*branch.nodeOut);
  const Complex ratio = equivalent.ratio;
  if (equivalent.hasCurrentSource) {
    equations.add_right_side(a, -equivalent.Jeq);
    equations.add_right_side(c, std::conj(ratio) * equivalent.Jeq);
    return;
  }
  const Stamp y = equivalent.stamp();
  const Complex source = equivalent.Eeq * equivalent.Yeq();
  equations.add(a, a, y.aa);
  equations.add(a, c, y.ac);
  equations.add(c, a, y.ca);
  equations.add(c, c, y.cc);
  equations.add_right_side(a, -source / std::conj(ratio));
  equations.add_right_side(c, source);
}

// An ideal branch imposes Vin / ratio - Vout = -Eeq; its current is an unknown.
int add_ideal_branch(Equations& equations, const Branch& branch, const Equivalent& equivalent) {
  const int a = equations.of_node(branch.nodeIn);
  const int c = equations.of_node(*branch.nodeOut);
  const int current = equations.add_unknown();
  equations.add(a, current, 1);
  equations.add(c, current, -std::conj(equivalent.ratio));
  equations.add(current, a, 1.0 / equivalent.ratio);
  equations.add(current, c, -1);
  equations.add_right_side(current, -equivalent.Eeq);
  return current;
}

void add_group(Equations& equations, const MutualGroup& group, const std::vector<Branch>& branches,
               const std::vector<Equivalent>& equivalents) {
  for (int i = 0; i < group.Y.size(); ++i) {
    const Branch& own = branches[group.branches[i]];
    const std::pair<int, double> ends[] = {{equations.of_node(own.nodeIn), 1.0},
                                           {equations.of_node(*own.nodeOut), -1.0}};
    for (int j = 0; j < group.Y.size(); ++j) {
      const Branch& other = branches[group.branches[j]];
      const Complex y = group.Y(i, j);
      for (const auto& [row, sign] : ends) {
        equations.add(row, equations.of_node(other.nodeIn), sign * y);
        equations.add(row, equations.of_node(*other.nodeOut), -sign * y);
        equations.add_right_side(row, -sign * y * equivalents[other.branchNumber].Eeq);
      }
    }
  }
}

}  // namespace

bool Network::potentials() {
  findNodes();
  findBranches();
  return solvePotentials();
}

bool Network::solvePotentials() {
  errorMessage.clear();
  nodePotentials.assign(numNodes, 0);
  std::vector<Equivalent> equivalents;
  equivalents.reserve(branches.size());
  for (const Branch& branch : branches) equivalents.push_back(branch.equivalent());
  build_mutual_groups(equivalents);
  errorMessage = find_fault(branches, equivalents);
  if (!errorMessage.empty()) return false;

  Equations equations(reference_nodes(*this, equivalents));
  constexpr int by_potentials = -1;
  constexpr int by_group = -2;
  std::vector<int> found_by(branches.size(), by_potentials);  // or the unknown that is its current
  for (const MutualGroup& group : mutualGroups) {
    for (const int branch : group.branches) found_by[branch] = by_group;
    add_group(equations, group, branches, equivalents);
  }
  for (const Branch& branch : branches) {
    if (found_by[branch.branchNumber] == by_group) continue;
    const Equivalent& equivalent = equivalents[branch.branchNumber];
    // A loop takes nothing from its node, unless a transformer changes the current on the way.
    if (branch.isSelfLoop() && (!equivalent.hasRatio || equivalent.isIdeal())) continue;
    if (equivalent.isIdeal()) {
      found_by[branch.branchNumber] = add_ideal_branch(equations, branch, equivalent);
    } else {
      add_branch(equations, branch, equivalent);
    }
  }

  const auto solution = equations.solve();
  if (!solution) {
    errorMessage =
        "système singulier : boucle de sources de tension idéales, sources de tension en parallèle "
        "ou réseau mal posé";
    return false;
  }
  for (int node = 0; node < numNodes; ++node) {
    const int position = equations.of_node(node);
    if (position >= 0) nodePotentials[node] = (*solution)[position];
  }
  const auto far_end = [&](const Branch& branch) {
    return branch.nodeOut ? std::optional(nodePotentials[*branch.nodeOut]) : std::nullopt;
  };

  for (const MutualGroup& group : mutualGroups) {
    for (int i = 0; i < group.Y.size(); ++i) {
      Complex& current = branches[group.branches[i]].I = 0;
      for (int j = 0; j < group.Y.size(); ++j) {
        const Branch& other = branches[group.branches[j]];
        current += group.Y(i, j) * (nodePotentials[other.nodeIn] - *far_end(other) +
                                    equivalents[other.branchNumber].Eeq);
      }
    }
  }
  for (Branch& branch : branches) {
    const Complex Vin = nodePotentials[branch.nodeIn];
    const auto Vout = far_end(branch);
    const int unknown = found_by[branch.branchNumber];
    if (unknown == by_potentials) {
      branch.I = equivalents[branch.branchNumber].current(Vin, Vout.value_or(Vin));
    } else if (unknown != by_group) {
      branch.I = (*solution)[unknown];
    }
    branch.updateDipoles(Vin, Vout);
    if (unknown == by_group) mutual::add_induced_voltage(branch, Vin, *Vout);
    branch.updatePorts(Vin, Vout);
  }
  for (int node = 0; node < numNodes; ++node) {
    for (Port* port : portsOfNode(node)) port->V = nodePotentials[node];
  }
  for (Dipole* dipole : isolated_) dipole->I = dipole->U = 0;
  checkResults();
  return errorMessage.empty();
}
