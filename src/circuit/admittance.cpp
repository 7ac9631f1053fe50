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
  std::vector<Entry<Complex>> entries;
  entries.reserve(numNodes + 4 * branches.size());
  // The whole diagonal, which the load flow needs even where nothing is joined to a node.
  for (int node = 0; node < numNodes; ++node) entries.push_back({node, node, 0});
  hasTransformers = false;
  for (const Branch& branch : branches) {
    const Equivalent equivalent = branch.equivalent();
    hasTransformers |= equivalent.hasRatio;
    if (equivalent.open || equivalent.hasCurrentSource || equivalent.isIdeal() ||
        (branch.isSelfLoop() && !equivalent.hasRatio)) {
      continue;
    }
    const int a = branch.nodeIn;
    const int c = *branch.nodeOut;
    const Stamp y = equivalent.stamp();
    entries.insert(entries.end(), {{a, a, y.aa}, {a, c, y.ac}, {c, a, y.ca}, {c, c, y.cc}});
  }
  admittanceMatrix = {numNodes, entries};
}

std::vector<Equivalent> Network::equivalents() const {
  std::vector<Equivalent> equivalents;
  equivalents.reserve(branches.size());
  for (const Branch& branch : branches) equivalents.push_back(branch.equivalent());
  return equivalents;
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
