#pragma once

#include <array>
#include <vector>

#include "base/sparse.h"

/// A 2 × 2 matrix, row by row.
using Block = std::array<double, 4>;
using Pair = std::array<double, 2>;

/// Solves the systems of networks that have two equations for each node and a block for each pair
/// of neighbours. The pattern is ordered once. The diagonal blocks serve as pivots, which makes
/// this several times as fast as `SparseSolver`; where they do not serve, that one takes over.
class BlockSolver {
 public:
  /// The pattern has (j, i) for every (i, j), and its diagonal.
  template <class T>
  explicit BlockSolver(const SparseMatrix<T>& pattern)
      : BlockSolver(pattern.starts, pattern.rows) {}

  /// Replaces the right-hand side by the solution for the blocks given in the order of the pattern.
  /// False when the matrix is exactly singular.
  bool solve(const std::vector<Block>& blocks, std::vector<Pair>& right_side);

  /// Whether the determinant of the matrix solved last is negative; false where it isn't known.
  bool has_negative_determinant() const;

 private:
  /// An entry of the matrix in a row of the elimination.
  struct Entry {
    int column;
    int place;  ///< in the pattern
  };

  BlockSolver(std::vector<int> starts, std::vector<int> rows);
  void find_fill();
  void eliminate(const std::vector<Block>& blocks, const std::vector<Pair>& right_side);
  bool solves(const std::vector<Block>& blocks, const std::vector<Pair>& right_side,
              const std::vector<Pair>& solution) const;
  bool solve_with_pivots(const std::vector<Block>& blocks, std::vector<Pair>& right_side) const;

  std::vector<int> starts_, rows_;  ///< the pattern, column by column
  std::vector<int> order_;          ///< index of the row that is eliminated in each step

  // All that follows counts rows and columns in the order of elimination.
  std::vector<int> entry_starts_;
  std::vector<Entry> entries_;
  std::vector<int> lower_starts_, lower_;  ///< columns left of the diagonal in each row
  std::vector<int> upper_starts_, upper_;  ///< columns right of the diagonal in each row
  std::vector<Block> factor_;              ///< blocks of the upper triangle
  std::vector<Block> pivots_;              ///< inverted
  std::vector<Block> row_;                 ///< the row in hand
  std::vector<Pair> solution_;
  bool is_exact_ = false;  ///< the last elimination, without other pivots
};
