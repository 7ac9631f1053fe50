/*
 * Builds column-wise sparse matrices from scattered entries and solves linear systems over them
 * with KLU, for real and complex values alike. The solver's constructor analyses a pattern once;
 * `factor` then computes the numbers for it, keeping earlier pivots where they still serve. The
 * solving methods and `condition_exceeds` work on those numbers, so a successful `factor` has to
 * come first. One Factors object, owned by the solver, holds KLU's settings, analysis and numbers,
 * and even the const methods write to its `common`.
 */
#include "base/sparse.h"

#include <suitesparse/amd.h>
#include <suitesparse/klu.h>

#include <algorithm>
#include <cassert>
#include <numeric>
#include <type_traits>

template <class T>
SparseMatrix<T>::SparseMatrix(int size, const std::vector<Entry<T>>& entries)
    : starts(size + 1, 0) {
  // Sorting by row and then, keeping that order, by column leaves ascending rows in each column.
  const auto sorted_by = [size](const std::vector<Entry<T>>& list, int Entry<T>::*key) {
    // A counting sort: after the partial sums, next[key] is the first free slot for that key. Keys
    // 1, 0, 1 with size 2 give sums 0, 1, 3, so key 0 goes to slot 0 and key 1 to slots 1 and 2.
    // Rows and columns must lie in 0 to size - 1.
    std::vector<int> next(size + 1, 0);
    for (const Entry<T>& entry : list) ++next[entry.*key + 1];
    std::partial_sum(next.begin(), next.end(), next.begin());
    std::vector<Entry<T>> sorted(list.size());
    for (const Entry<T>& entry : list) sorted[next[entry.*key]++] = entry;
    return sorted;
  };
  const auto sorted = sorted_by(sorted_by(entries, &Entry<T>::row), &Entry<T>::column);
  const Entry<T>* last = nullptr;
  for (const Entry<T>& entry : sorted) {
    // Contributions to one place are neighbours after sorting, so a look at the previous entry
    // finds them: 2 and 3 at the same place become one 5. A sum of 0 stays in the pattern.
    if (last && last->row == entry.row && last->column == entry.column) {
      values.back() += entry.value;
    } else {
      rows.push_back(entry.row);
      values.push_back(entry.value);
      // Counted one place further on, so that the sums below turn the counts into the beginning of
      // each column.
      ++starts[entry.column + 1];
    }
    last = &entry;
  }
  std::partial_sum(starts.begin(), starts.end(), starts.begin());
}

template <class T>
std::optional<int> SparseMatrix<T>::place(int row, int column) const {
  const auto begin = rows.begin() + starts[column];
  const auto end = rows.begin() + starts[column + 1];
  // The binary search relies on the ascending rows that the constructor leaves within each column.
  const auto found = std::lower_bound(begin, end, row);
  if (found == end || *found != row) return std::nullopt;
  return static_cast<int>(found - rows.begin());
}

template <class T>
T SparseMatrix<T>::at(int row, int column) const {
  const auto found = place(row, column);
  return found ? values[*found] : T{};
}

std::vector<int> minimum_degree_order(const std::vector<int>& starts,
                                      const std::vector<int>& rows) {
  // `starts` has one element more than there are columns, so it must not be empty, even for a
  // matrix of size 0.
  std::vector<int> order(starts.size() - 1);
  amd_order(static_cast<int>(order.size()), starts.data(), rows.data(), order.data(), nullptr,
            nullptr);
  return order;
}

namespace {

// KLU has one set of functions for reals and one for complex numbers, both on plain doubles.
template <class T>
constexpr bool is_real = std::is_same_v<T, double>;

double* plain(double* values) { return values; }
// KLU expects the real and the imaginary part as neighbouring doubles, so Complex must have that
// layout.
double* plain(Complex* values) { return reinterpret_cast<double*>(values); }

template <class T>
double* plain_const(const std::vector<T>& values) {
  return plain(const_cast<T*>(values.data()));  // KLU reads them only
}

// Keeps reals real; std::conj would make a complex number of a double.
double conjugate(double x) { return x; }
Complex conjugate(Complex x) { return std::conj(x); }

template <class T>
double norm(const std::vector<T>& vector) {
  double sum = 0;
  // std::norm is the squared magnitude, hence the root at the end: 3 and 4 give 9 + 16 = 25, then
  // 5.
  for (const T& x : vector) sum += std::norm(x);
  return std::sqrt(sum);
}

template <class T>
std::vector<T> product(const SparseMatrix<T>& matrix, const std::vector<T>& vector) {
  std::vector<T> result(vector.size());
  for (int column = 0; column < matrix.size(); ++column) {
    for (int k = matrix.starts[column]; k < matrix.starts[column + 1]; ++k) {
      result[matrix.rows[k]] += matrix.values[k] * vector[column];
    }
  }
  return result;
}

template <class T>
std::vector<T> adjoint_product(const SparseMatrix<T>& matrix, const std::vector<T>& vector) {
  std::vector<T> result(vector.size());
  for (int column = 0; column < matrix.size(); ++column) {
    for (int k = matrix.starts[column]; k < matrix.starts[column + 1]; ++k) {
      // Column by column, the stored matrix serves as its own transpose, so none has to be built.
      result[column] += conjugate(matrix.values[k]) * vector[matrix.rows[k]];
    }
  }
  return result;
}

// Largest singular value of the operator M whose product M^H M `step` gives: power iteration, to a
// few percent, from a start that no symmetry of a network is orthogonal to.
template <class T, class Step>
double largest_singular_value(int size, Step step) {
  std::vector<T> vector(size);
  for (int k = 0; k < size; ++k) vector[k] = 1.0 + std::sin(1.7 * k + 0.3);
  double value = 0;
  for (int round = 0; round < 60; ++round) {
    const double length = norm(vector);
    for (T& x : vector) x /= length;
    vector = step(std::move(vector));
    // The vector had length 1 before the step, so its length now tends to the square of the
    // singular value: 9 stands for 3.
    const double next = std::sqrt(norm(vector));
    if (!std::isfinite(next)) return next;
    // With `value` starting at 0, the first round can settle only on a result of 0; otherwise at
    // least two rounds are compared.
    const bool settled = std::abs(next - value) <= 1e-3 * next;
    value = next;
    if (settled) break;
  }
  return value;
}

}  // namespace

template <class T>
struct SparseSolver<T>::Factors {
  Factors() { klu_defaults(&common); }
  // The destructor frees what the pointers hold, so a copy would free it twice.
  Factors(const Factors&) = delete;
  ~Factors() {
    forget_numbers();
    if (symbolic) klu_free_symbolic(&symbolic, &common);
  }

  // KLU sets the pointer to null on freeing, so calling this again does nothing, and `refactor`
  // then declines.
  void forget_numbers() {
    if (!numeric) return;
    if constexpr (is_real<T>) {
      klu_free_numeric(&numeric, &common);
    } else {
      klu_z_free_numeric(&numeric, &common);
    }
  }

  // True when the pivots of the last factorisation serve the new values as well.
  bool refactor(int* starts, int* rows, double* values) {
    if (!numeric) return false;
    constexpr double least_growth = 1e-8;
    int done;
    if constexpr (is_real<T>) {
      done = klu_refactor(starts, rows, values, symbolic, numeric, &common) &&
             klu_rgrowth(starts, rows, values, symbolic, numeric, &common);
    } else {
      done = klu_z_refactor(starts, rows, values, symbolic, numeric, &common) &&
             klu_z_rgrowth(starts, rows, values, symbolic, numeric, &common);
    }
    // Old pivots can be poor for new values without the refactorisation failing. A reciprocal
    // pivot growth of 1e-10, say, is below the bound, and `factor` then chooses pivots afresh.
    return done && common.status == KLU_OK && common.rgrowth > least_growth;
  }

  void solve(T* right_side, bool adjoint) {
    double* b = plain(right_side);
    const int n = symbolic->n;
    if constexpr (is_real<T>) {
      adjoint ? klu_tsolve(symbolic, numeric, n, 1, b, &common)
              : klu_solve(symbolic, numeric, n, 1, b, &common);
    } else {
      // The additional 1 asks for the conjugate transpose; for reals the plain transpose is the
      // same.
      adjoint ? klu_z_tsolve(symbolic, numeric, n, 1, b, 1, &common)
              : klu_z_solve(symbolic, numeric, n, 1, b, &common);
    }
  }

  klu_common common;
  klu_symbolic* symbolic = nullptr;
  klu_numeric* numeric = nullptr;
};

template <class T>
SparseSolver<T>::SparseSolver(const SparseMatrix<T>& pattern, const Options& options)
    : factors_(std::make_unique<Factors>()) {
  // An empty pattern leaves `symbolic` null; the other methods return early for size 0 and never
  // touch it.
  if (pattern.size() == 0) return;
  auto* starts = const_cast<int*>(pattern.starts.data());
  auto* rows = const_cast<int*>(pattern.rows.data());
  // Must be set before klu_analyze, which reads it. Should the analysis fail, `symbolic` stays
  // null and `factor` returns false.
  factors_->common.btf = options.block_triangular;
  factors_->symbolic = klu_analyze(pattern.size(), starts, rows, &factors_->common);
}

// Defaulted here, where Factors is a complete type, as the unique_ptr needs for deleting it.
template <class T>
SparseSolver<T>::SparseSolver(SparseSolver&&) noexcept = default;
template <class T>
SparseSolver<T>& SparseSolver<T>::operator=(SparseSolver&&) noexcept = default;
template <class T>
SparseSolver<T>::~SparseSolver() = default;

template <class T>
bool SparseSolver<T>::factor(const SparseMatrix<T>& matrix) {
  if (matrix.size() == 0) return true;
  if (!factors_->symbolic) return false;
  auto* starts = const_cast<int*>(matrix.starts.data());
  auto* rows = const_cast<int*>(matrix.rows.data());
  double* values = plain_const(matrix.values);
  if (factors_->refactor(starts, rows, values)) return true;
  // The old numbers go first, since the pointer to them is about to be overwritten.
  factors_->forget_numbers();
  if constexpr (is_real<T>) {
    factors_->numeric = klu_factor(starts, rows, values, factors_->symbolic, &factors_->common);
  } else {
    factors_->numeric = klu_z_factor(starts, rows, values, factors_->symbolic, &factors_->common);
  }
  return factors_->numeric && factors_->common.status == KLU_OK;
}

template <class T>
void SparseSolver<T>::solve(std::span<T> right_side) const {
  if (right_side.empty()) return;
  assert(factors_->numeric && static_cast<int>(right_side.size()) == factors_->symbolic->n);
  factors_->solve(right_side.data(), false);
}

template <class T>
void SparseSolver<T>::solve_adjoint(std::span<T> right_side) const {
  if (right_side.empty()) return;
  assert(factors_->numeric && static_cast<int>(right_side.size()) == factors_->symbolic->n);
  factors_->solve(right_side.data(), true);
}

// The matrix must be the one last factorised: its values are combined with the stored factors.
template <class T>
bool SparseSolver<T>::condition_exceeds(double limit, const SparseMatrix<T>& matrix) const {
  if (matrix.size() == 0) return false;
  Factors& factors = *factors_;
  double* values = plain_const(matrix.values);
  auto* starts = const_cast<int*>(matrix.starts.data());
  if constexpr (is_real<T>) {
    klu_condest(starts, values, factors.symbolic, factors.numeric, &factors.common);
  } else {
    klu_z_condest(starts, values, factors.symbolic, factors.numeric, &factors.common);
  }
  // The matrices of networks are symmetric or nearly so; then the estimated 1-norm condition number
  // is at least the one in the 2-norm, up to the estimate's own factor.
  constexpr double margin = 10;
  // The estimate can only settle the answer as false: for a limit of 1e12, an estimate of 1e10
  // gives 1e11 and ends here. True takes both power iterations.
  if (factors.common.condest * margin < limit) return false;
  const double largest = largest_singular_value<T>(
      matrix.size(), [&](std::vector<T> x) { return adjoint_product(matrix, product(matrix, x)); });
  // The inverse's largest singular value is 1 over the matrix's smallest. Here M is the inverse of
  // the adjoint, which has the same singular values, so M^H M means the adjoint solve first and
  // then the plain one. Singular values from 0.01 to 100 give 100 * 100 = 10000.
  const double inverse_of_smallest =
      largest_singular_value<T>(matrix.size(), [&](std::vector<T> x) {
        factors.solve(x.data(), true);
        factors.solve(x.data(), false);
        return x;
      });
  return largest * inverse_of_smallest > limit;
}

// The header declares these instantiations extern, so the member definitions above reach other
// sources only for the types listed here.
template class SparseMatrix<double>;
template class SparseMatrix<Complex>;
template class SparseSolver<double>;
template class SparseSolver<Complex>;
