#include "base/dense.h"

#include <Eigen/Dense>

namespace {

auto view(const Matrix& matrix) {
  return Eigen::Map<const Eigen::MatrixXcd>(matrix.data(), matrix.size(), matrix.size());
}

}  // namespace

std::optional<Matrix> inverse(const Matrix& matrix) {
  const Eigen::PartialPivLU<Eigen::MatrixXcd> factors(view(matrix));
  if ((factors.matrixLU().diagonal().array() == 0.0).any()) return std::nullopt;
  Matrix inverted(matrix.size());
  Eigen::Map<Eigen::MatrixXcd>(inverted.data(), matrix.size(), matrix.size()) = factors.inverse();
  return inverted;
}

double condition_number(const Matrix& matrix) {
  if (matrix.size() == 0) return 1;
  const Eigen::VectorXd singular_values =
      Eigen::BDCSVD<Eigen::MatrixXcd>(view(matrix)).singularValues();
  const double smallest = singular_values(singular_values.size() - 1);
  return smallest > 0 ? singular_values(0) / smallest : INF;
}
