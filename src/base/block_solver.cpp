/*
 * Solves sparse systems of 2 × 2 blocks by elimination in an order chosen once for the pattern.
 * The constructor finds where blocks will arise, so that each solve only calculates numbers in
 * arrays of fixed size. The result is then checked against the original matrix, and if it fails, a
 * general solver with free choice of pivots repeats the work. The work arrays belong to the
 * object, so two threads can't solve with the same one.
 */
#include "base/block_solver.h"

#include <algorithm>
#include <cmath>

namespace {

Block product(const Block& a, const Block& b) {
  return {a[0] * b[0] + a[1] * b[2], a[0] * b[1] + a[1] * b[3],  //
          a[2] * b[0] + a[3] * b[2], a[2] * b[1] + a[3] * b[3]};
}

Pair product(const Block& a, const Pair& x) {
  return {a[0] * x[0] + a[1] * x[1], a[2] * x[0] + a[3] * x[1]};
}

template <class Array>
void subtract(Array& from, const Array& value) {
  for (std::size_t k = 0; k < from.size(); ++k) from[k] -= value[k];
}

// A determinant of zero isn't caught here. The division then gives infinities or NaN, and the
// check in solves judges what comes of them.
Block inverse(const Block& a) {
  const double determinant = a[0] * a[3] - a[1] * a[2];
  return {a[3] / determinant, -a[1] / determinant, -a[2] / determinant, a[0] / determinant};
}

}  // namespace

BlockSolver::BlockSolver(std::vector<int> starts, std::vector<int> rows)
    : starts_(std::move(starts)), rows_(std::move(rows)) {
  const int n = static_cast<int>(starts_.size()) - 1;
  order_ = minimum_degree_order(starts_, rows_);
  std::vector<int> step(n);
  // The inverse of the order: with order_ = {2, 0, 1}, step is {1, 2, 0}, so the node 2 comes
  // first.
  for (int k = 0; k < n; ++k) step[order_[k]] = k;
  std::vector<int> count(n + 1, 0);
  for (const int row : rows_) ++count[step[row] + 1];
  for (int k = 0; k < n; ++k) count[k + 1] += count[k];
  // Kept before the loop below, which moves each count on as the place for the next entry of its
  // row.
  entry_starts_ = count;
  entries_.resize(rows_.size());
  for (int column = 0; column < n; ++column) {
    for (int k = starts_[column]; k < starts_[column + 1]; ++k) {
      entries_[count[step[rows_[k]]]++] = {step[column], k};
    }
  }
  // Needs the entries sorted by row, and gives the size of the factor.
  find_fill();
  factor_.resize(upper_.size());
  pivots_.resize(n);
  row_.resize(n);
  solution_.resize(n);
}

// Eliminating a row joins the columns right of its diagonal to one another. So a row gets, besides
// its own columns, those of every earlier row whose first column it is.
void BlockSolver::find_fill() {
  const int n = static_cast<int>(order_.size());
  std::vector<int> seen_in(n, -1);
  std::vector<int> next_child(n, -1), first_child(n, -1);
  upper_starts_.assign(1, 0);
  lower_starts_.assign(n + 1, 0);
  for (int row = 0; row < n; ++row) {
    seen_in[row] = row;
    const auto add = [&](int column) {
      // The mark holds the number of the row, so it needs no clearing between rows. It also keeps
      // out the diagonal, marked above.
      if (column < row || seen_in[column] == row) return;
      seen_in[column] = row;
      upper_.push_back(column);
      ++lower_starts_[column + 1];
    };
    for (int k = entry_starts_[row]; k < entry_starts_[row + 1]; ++k) add(entries_[k].column);
    // If row 0 has the columns 2 and 3, it is a child of row 2, which thereby gets column 3 even
    // where the matrix has no such entry.
    for (int child = first_child[row]; child >= 0; child = next_child[child]) {
      for (int k = upper_starts_[child]; k < upper_starts_[child + 1]; ++k) add(upper_[k]);
    }
    // Sorted, so that the first column is the nearest, which decides the parent.
    std::sort(upper_.begin() + upper_starts_[row], upper_.end());
    upper_starts_.push_back(static_cast<int>(upper_.size()));
    if (upper_starts_[row] == upper_starts_[row + 1]) continue;
    const int parent = upper_[upper_starts_[row]];
    next_child[row] = first_child[parent];
    first_child[parent] = row;
  }
  for (int row = 0; row < n; ++row) lower_starts_[row + 1] += lower_starts_[row];
  lower_.resize(upper_.size());
  // Rows are entered in rising order, so the pivots of each row rise too. The elimination relies
  // on it, since one pivot can change the blocks at later ones.
  std::vector<int> next(lower_starts_.begin(), lower_starts_.end() - 1);
  for (int row = 0; row < n; ++row) {
    for (int k = upper_starts_[row]; k < upper_starts_[row + 1]; ++k)
      lower_[next[upper_[k]]++] = row;
  }
}

// Gaussian elimination row by row, the right-hand side with it.
void BlockSolver::eliminate(const std::vector<Block>& blocks, const std::vector<Pair>& right_side) {
  const int n = static_cast<int>(order_.size());
  for (int row = 0; row < n; ++row) {
    for (int k = entry_starts_[row]; k < entry_starts_[row + 1]; ++k) {
      // The row in hand is all zero before this, and every block used is cleared again below. A
      // block left behind would leak into later rows.
      row_[entries_[k].column] = blocks[entries_[k].place];
    }
    Pair value = right_side[order_[row]];
    for (int l = lower_starts_[row]; l < lower_starts_[row + 1]; ++l) {
      const int pivot = lower_[l];
      const Block multiple = product(row_[pivot], pivots_[pivot]);
      row_[pivot] = {};
      for (int k = upper_starts_[pivot]; k < upper_starts_[pivot + 1]; ++k) {
        subtract(row_[upper_[k]], product(multiple, factor_[k]));
      }
      subtract(value, product(multiple, solution_[pivot]));
    }
    pivots_[row] = inverse(row_[row]);
    row_[row] = {};
    for (int k = upper_starts_[row]; k < upper_starts_[row + 1]; ++k) {
      factor_[k] = row_[upper_[k]];
      row_[upper_[k]] = {};
    }
    solution_[row] = value;
  }
  // Backwards, since each row needs the final values of the columns right of its diagonal.
  for (int row = n - 1; row >= 0; --row) {
    for (int k = upper_starts_[row]; k < upper_starts_[row + 1]; ++k) {
      subtract(solution_[row], product(factor_[k], solution_[upper_[k]]));
    }
    solution_[row] = product(pivots_[row], solution_[row]);
  }
}

bool BlockSolver::solve(const std::vector<Block>& blocks, std::vector<Pair>& right_side) {
  eliminate(blocks, right_side);
  std::vector<Pair> solution(right_side.size());
  for (std::size_t k = 0; k < order_.size(); ++k) solution[order_[k]] = solution_[k];
  // The right-hand side is still untouched here, because both the check and the second solver need
  // it.
  is_exact_ = solves(blocks, right_side, solution);
  if (!is_exact_) return solve_with_pivots(blocks, right_side);
  right_side = std::move(solution);
  return true;
}

// It is the product of those of the pivots, since rows and columns are eliminated in one order.
bool BlockSolver::has_negative_determinant() const {
  if (!is_exact_) return false;
  // The pivots are stored inverted, which leaves the sign of a determinant as it is. An odd number
  // of negative ones makes the whole negative.
  const auto negative = std::ranges::count_if(
      pivots_, [](const Block& pivot) { return pivot[0] * pivot[3] < pivot[1] * pivot[2]; });
  return negative % 2 == 1;
}

// True when the solution is exact for a matrix that differs by rounding.
bool BlockSolver::solves(const std::vector<Block>& blocks, const std::vector<Pair>& right_side,
                         const std::vector<Pair>& solution) const {
  std::vector<Pair> residual = right_side;
  double largest_term = 0;
  for (std::size_t column = 0; column < solution.size(); ++column) {
    for (int k = starts_[column]; k < starts_[column + 1]; ++k) {
      const Pair term = product(blocks[k], solution[column]);
      subtract(residual[rows_[k]], term);
      largest_term = std::max({largest_term, std::abs(term[0]), std::abs(term[1])});
    }
  }
  constexpr double rounding = 1e-12;
  // The limit follows the largest term of the system: with terms up to 1000, a residual of 1e-9
  // passes. NaN fails every comparison and so leads to the other solver.
  return std::all_of(residual.begin(), residual.end(), [&](const Pair& r) {
    return std::abs(r[0]) <= rounding * largest_term && std::abs(r[1]) <= rounding * largest_term;
  });
}

bool BlockSolver::solve_with_pivots(const std::vector<Block>& blocks,
                                    std::vector<Pair>& right_side) const {
  std::vector<::Entry<double>> entries;
  const int n = static_cast<int>(order_.size());
  for (int column = 0; column < n; ++column) {
    for (int k = starts_[column]; k < starts_[column + 1]; ++k) {
      for (int i = 0; i < 4; ++i) {
        // Each block becomes four numbers. For the block in row 3 and column 1, i = 2 is its lower
        // left one and goes to row 7, column 2.
        entries.push_back({2 * rows_[k] + i / 2, 2 * column + i % 2, blocks[k][i]});
      }
    }
  }
  const SparseMatrix<double> matrix(2 * n, entries);
  SparseSolver<double> solver(matrix);
  if (!solver.factor(matrix)) return false;
  solver.solve({right_side.front().data(), 2 * right_side.size()});
  return true;
}
