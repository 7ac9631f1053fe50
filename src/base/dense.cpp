#include "base/dense.h"

#include <lapacke.h>

namespace {

lapack_complex_double* plain(Complex* values) {
  return reinterpret_cast<lapack_complex_double*>(values);
}

}  // namespace

std::optional<Matrix> inverse(Matrix matrix) {
  const int n = matrix.size();
  if (n == 0) return matrix;
  std::vector<lapack_int> pivots(n);
  if (LAPACKE_zgetrf(LAPACK_COL_MAJOR, n, n, plain(matrix.data()), n, pivots.data()) != 0 ||
      LAPACKE_zgetri(LAPACK_COL_MAJOR, n, plain(matrix.data()), n, pivots.data()) != 0) {
    return std::nullopt;
  }
  return matrix;
}

double condition_number(Matrix matrix) {
  const int n = matrix.size();
  if (n == 0) return 1;
  std::vector<double> singular_values(n);
  lapack_complex_double unused;
  const int failed = LAPACKE_zgesdd(LAPACK_COL_MAJOR, 'N', n, n, plain(matrix.data()), n,
                                    singular_values.data(), &unused, 1, &unused, 1);
  if (failed || singular_values.back() == 0) return INF;
  return singular_values.front() / singular_values.back();
}
