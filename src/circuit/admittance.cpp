#include "base/groups.h"
#include "circuit/network.h"

namespace {

// The inverse, unless rounding would spoil it.
std::optional<Matrix> reliable_inverse(const Matrix& matrix) {
  constexpr double well_conditioned = 1e12;
  if (!(condition_number(matrix) < well_conditioned)) return std::nullopt;
  return inverse(matrix);
}

}  // namespace

void Network::getAdmittanceMatrix() {
  findNodes();
  findBranches();
  stampAdmittances();
}

void Network::stampAdmittances() {
  std::vector<Equivalent> equivalents;
  equivalents.reserve(branches.size());
  for (const Branch& branch : branches) equivalents.push_back(branch.equivalent());
  build_mutual_groups(equivalents);

  std::vector<Entry<Complex>> entries;
  entries.reserve(numNodes + 4 * branches.size());
  // The whole diagonal, so that a shunt never changes the pattern.
  for (int node = 0; node < numNodes; ++node) entries.push_back({node, node, 0});
  std::vector<char> coupled(branches.size(), false);
  for (const MutualGroup& group : mutualGroups) {
    for (int i = 0; i < group.Y.size(); ++i) {
      const Branch& a = branches[group.branches[i]];
      coupled[a.branchNumber] = true;
      for (int j = 0; j < group.Y.size(); ++j) {
        const Branch& b = branches[group.branches[j]];
        const Complex y = group.Y(i, j);
        entries.push_back({a.nodeIn, b.nodeIn, y});
        entries.push_back({a.nodeIn, *b.nodeOut, -y});
        entries.push_back({*a.nodeOut, b.nodeIn, -y});
        entries.push_back({*a.nodeOut, *b.nodeOut, y});
      }
    }
  }
  for (const Branch& branch : branches) {
    const Equivalent& equivalent = equivalents[branch.branchNumber];
    if (equivalent.open || equivalent.hasCurrentSource || equivalent.isIdeal() ||
        (branch.isSelfLoop() && !equivalent.hasRatio) || coupled[branch.branchNumber]) {
      continue;
    }
    const int a = branch.nodeIn;
    const int c = *branch.nodeOut;
    const Stamp y = equivalent.stamp();
    entries.insert(entries.end(), {{a, a, y.aa}, {a, c, y.ac}, {c, a, y.ca}, {c, c, y.cc}});
  }
  if (admittanceMatrix.refill(entries, stamp_places_)) return;
  admittanceMatrix = {numNodes, entries};
  stamp_places_ = admittanceMatrix.places(entries);
}

void Network::build_mutual_groups(const std::vector<Equivalent>& equivalents) {
  mutualGroups.clear();
  if (!mutualResolver) return;
  const std::vector<MutualPair> pairs = mutualResolver(*this);
  if (pairs.empty()) return;

  Groups groups(static_cast<int>(branches.size()));
  for (const MutualPair& pair : pairs) groups.join(pair.branch_a, pair.branch_b);

  // Groups and their branches in the order in which the pairs name them.
  struct Place {
    int group = -1;
    int position = -1;
  };
  std::vector<Place> places(branches.size());
  std::vector<int> group_of_root(branches.size(), -1);
  std::vector<std::vector<int>> members;
  const auto place = [&](int branch) {
    if (places[branch].group >= 0) return;
    int& group = group_of_root[groups.of(branch)];
    if (group < 0) {
      group = static_cast<int>(members.size());
      members.emplace_back();
    }
    places[branch] = {group, static_cast<int>(members[group].size())};
    members[group].push_back(branch);
  };
  for (const MutualPair& pair : pairs) {
    place(pair.branch_a);
    place(pair.branch_b);
  }

  std::vector<Matrix> Z;
  for (const std::vector<int>& group : members) {
    Matrix& z = Z.emplace_back(static_cast<int>(group.size()));
    for (int i = 0; i < z.size(); ++i) z(i, i) = equivalents[group[i]].Zref;
  }
  for (const MutualPair& pair : pairs) {
    const auto [group, i] = places[pair.branch_a];
    const int j = places[pair.branch_b].position;
    Z[group](i, j) += pair.Zm;
    Z[group](j, i) += pair.Zm;
  }
  for (std::size_t k = 0; k < members.size(); ++k) {
    if (auto Y = reliable_inverse(Z[k])) {
      mutualGroups.push_back({std::move(members[k]), std::move(*Y)});
    } else {
      warnings.push_back("couplage mutuel : matrice des impédances singulière, couplage ignoré");
    }
  }
}

SparseMatrix<Complex> Network::admittanceMatrixPU() const {
  SparseMatrix<Complex> matrix = admittanceMatrix;
  for (Complex& value : matrix.values) value *= Zbase();
  return matrix;
}

std::optional<Matrix> Network::impedanceMatrix() const {
  if (admittanceMatrix.size() < 2) return std::nullopt;
  Matrix Y(admittanceMatrix.size() - 1);
  for (int column = 0; column < Y.size(); ++column) {
    for (int k = admittanceMatrix.starts[column + 1]; k < admittanceMatrix.starts[column + 2];
         ++k) {
      if (admittanceMatrix.rows[k] > 0) {
        Y(admittanceMatrix.rows[k] - 1, column) = admittanceMatrix.values[k];
      }
    }
  }
  return reliable_inverse(Y);
}

std::optional<Matrix> Network::impedanceMatrixPU() const {
  auto Z = impedanceMatrix();
  if (!Z) return Z;
  for (int column = 0; column < Z->size(); ++column) {
    for (int row = 0; row < Z->size(); ++row) (*Z)(row, column) /= Zbase();
  }
  return Z;
}
