#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/complex.h"

/// One contribution to an entry of a matrix; contributions to one entry add up.
template <class T>
struct Entry {
  int row;
  int column;
  T value;
};

/// A square sparse matrix, stored column by column with ascending rows.
template <class T>
class SparseMatrix {
 public:
  SparseMatrix() : starts(1, 0) {}
  SparseMatrix(int size, const std::vector<Entry<T>>& entries);

  int size() const { return static_cast<int>(starts.size()) - 1; }

  /// Where the entry stands in `values`; absent for an entry outside the pattern.
  std::optional<int> place(int row, int column) const;

  /// The entry, 0 outside the pattern.
  T at(int row, int column) const;

  std::vector<int> starts;  ///< where each column begins in `rows` and `values`, and the end
  std::vector<int> rows;
  std::vector<T> values;
};

/// An order of elimination that keeps the factors of a pattern sparse; diagonal pivots assumed.
std::vector<int> minimum_degree_order(const std::vector<int>& starts, const std::vector<int>& rows);

/// Solves sparse systems of one pattern: the pattern is analysed once, its values may change.
template <class T>
class SparseSolver {
 public:
  struct Options {
    /// Split the matrix into blocks first: pays for circuits, not for a meshed network's Jacobian.
    bool block_triangular = true;
  };

  explicit SparseSolver(const SparseMatrix<T>& pattern, const Options& options = {});
  SparseSolver(SparseSolver&&) noexcept;
  SparseSolver& operator=(SparseSolver&&) noexcept;
  ~SparseSolver();

  /// Factorises a matrix of the analysed pattern. False when it is exactly singular.
  bool factor(const SparseMatrix<T>& matrix);

  /// Replaces the right-hand side by the solution of the factorised system.
  void solve(std::span<T> right_side) const;
  /// Solves with the conjugate transpose of the matrix.
  void solve_adjoint(std::span<T> right_side) const;

  /// True when the 2-norm condition number of the factorised matrix exceeds the limit. A cheap
  /// estimate decides unless it lies near the limit.
  bool condition_exceeds(double limit, const SparseMatrix<T>& matrix) const;

 private:
  struct Factors;
  std::unique_ptr<Factors> factors_;
};

extern template class SparseMatrix<double>;
extern template class SparseMatrix<Complex>;
extern template class SparseSolver<double>;
extern template class SparseSolver<Complex>;
