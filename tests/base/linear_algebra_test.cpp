#include <gtest/gtest.h>

#include "base/block_solver.h"
#include "base/dense.h"
#include "base/sparse.h"

namespace {

TEST(Sparse, SolvesAndFactorsAgainForNewValues) {
  // The zero on the diagonal forces a pivot search, as a zero-impedance branch does.
  std::vector<Entry<Complex>> entries = {{0, 0, 2}, {1, 0, 1}, {0, 1, 1}, {0, 0, Complex(1, 1)}};
  for (const Complex scale : {Complex(1), Complex(0, 3)}) {
    for (auto& entry : entries) entry.value *= scale;
  }
  const SparseMatrix<Complex> matrix(2, entries);
  EXPECT_EQ(matrix.at(0, 0), Complex(3, 1) * Complex(0, 3));
  EXPECT_EQ(matrix.at(1, 1), 0.0);
  SparseSolver<Complex> solver(matrix);
  SparseMatrix<Complex> scaled = matrix;
  for (const double factor : {1.0, 5.0}) {
    for (std::size_t k = 0; k < matrix.values.size(); ++k)
      scaled.values[k] = matrix.values[k] * factor;
    ASSERT_TRUE(solver.factor(scaled));
    std::vector<Complex> x = {Complex(0, 3) * factor, 0};  // of the solution (0, 1)
    solver.solve(x);
    EXPECT_LT(std::abs(x[0]), 1e-15);
    EXPECT_LT(std::abs(x[1] - 1.0), 1e-15);
  }
}

TEST(Sparse, TellsSingularAndIllConditionedMatrices) {
  const SparseMatrix<double> singular(2, {{0, 0, 1}, {0, 1, 1}, {1, 0, 1}, {1, 1, 1}});
  EXPECT_FALSE(SparseSolver<double>(singular).factor(singular));

  // Condition number of diag(1, ε) is 1/ε.
  for (const auto& [smallest, exceeds] :
       {std::pair{1e-13, false}, {0.8e-14, true}, {1e-16, true}}) {
    const SparseMatrix<double> matrix(2, {{0, 0, 1}, {1, 1, smallest}});
    SparseSolver<double> solver(matrix);
    ASSERT_TRUE(solver.factor(matrix));
    EXPECT_EQ(solver.condition_exceeds(1e14, matrix), exceeds) << smallest;
  }
}

std::vector<Pair> product(const SparseMatrix<double>& pattern, const std::vector<Block>& blocks,
                          const std::vector<Pair>& x) {
  std::vector<Pair> result(x.size());
  for (int column = 0; column < pattern.size(); ++column) {
    for (int k = pattern.starts[column]; k < pattern.starts[column + 1]; ++k) {
      const Block& a = blocks[k];
      result[pattern.rows[k]][0] += a[0] * x[column][0] + a[1] * x[column][1];
      result[pattern.rows[k]][1] += a[2] * x[column][0] + a[3] * x[column][1];
    }
  }
  return result;
}

TEST(Blocks, SolvesWithAndWithoutPivotsOnTheDiagonal) {
  constexpr int size = 8;  // nodes in a ring with chords
  std::vector<Entry<double>> entries;
  for (int i = 0; i < size; ++i) {
    entries.push_back({i, i, 0});
    for (const int j : {(i + 1) % size, (i + 3) % size}) {
      entries.insert(entries.end(), {{i, j, 0}, {j, i, 0}});
    }
  }
  const SparseMatrix<double> pattern(size, entries);
  std::vector<Pair> expected(size);
  for (int k = 0; k < size; ++k) expected[k] = {k - 3.0, 1.0 / (k + 1)};
  BlockSolver solver(pattern);
  for (const Block& diagonal : {Block{20, 3, -4, 30}, Block{0, 0, 0, 0}, Block{1, 1, 1, 1}}) {
    std::vector<Block> blocks;
    for (int column = 0; column < size; ++column) {
      for (int k = pattern.starts[column]; k < pattern.starts[column + 1]; ++k) {
        const int row = pattern.rows[k];
        blocks.push_back(row == column ? diagonal : Block{std::sin(k), 1, -1, std::cos(k)});
      }
    }
    std::vector<Pair> x = product(pattern, blocks, expected);
    ASSERT_TRUE(solver.solve(blocks, x));
    for (int k = 0; k < size; ++k) {
      EXPECT_NEAR(x[k][0], expected[k][0], 1e-9);
      EXPECT_NEAR(x[k][1], expected[k][1], 1e-9);
    }
  }
}

TEST(Blocks, TellsASingularMatrix) {
  std::vector<Pair> x = {{1, 1}};
  EXPECT_FALSE(BlockSolver(SparseMatrix<double>(1, {{0, 0, 0}})).solve({{1, 2, 2, 4}}, x));
}

TEST(Blocks, TellsTheSignOfTheDeterminant) {
  BlockSolver solver(SparseMatrix<double>(2, {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 0}}));
  const Block one = {1, 0, 0, 1}, mirrored = {0, 1, 1, 0};
  for (const auto& [first, last] : {std::pair{one, one}, {one, mirrored}, {mirrored, mirrored}}) {
    std::vector<Pair> x = {{1, 1}, {1, 1}};
    ASSERT_TRUE(solver.solve({first, {}, {}, last}, x));
    EXPECT_EQ(solver.has_negative_determinant(), first != last);
  }
}

TEST(Dense, InverseAndConditionNumber) {
  Matrix matrix(2);
  matrix(0, 0) = Complex(0, 1);
  matrix(0, 1) = 2;
  matrix(1, 1) = 4;
  const auto inverted = inverse(matrix);
  ASSERT_TRUE(inverted);
  EXPECT_LT(std::abs((*inverted)(0, 0) - Complex(0, -1)), 1e-15);
  EXPECT_LT(std::abs((*inverted)(0, 1) - Complex(0, 0.5)), 1e-15);
  EXPECT_FALSE(inverse(Matrix(2)));
  Matrix diagonal(2);
  diagonal(0, 0) = 2;
  diagonal(1, 1) = Complex(0, 0.5);
  EXPECT_NEAR(condition_number(diagonal), 4, 1e-12);
  EXPECT_EQ(condition_number(Matrix(2)), INF);
}

}  // namespace
