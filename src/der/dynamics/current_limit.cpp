#include "der/dynamics/current_limit.h"

#include <Eigen/Dense>

namespace der::rms {
namespace {

using Eigen::Matrix2d;
using Eigen::Vector2d;
using Eigen::VectorXd;

Matrix2d multiplication_by(Complex z) {
  return Matrix2d{{z.real(), -z.imag()}, {z.imag(), z.real()}};
}

// How the excess follows what the source wants: in full along it, less across it.
Matrix2d derivative_of_excess(const CurrentLimits::Source& source) {
  const Vector2d along = Vector2d(source.wanted.real(), source.wanted.imag()).normalized();
  const double left = source.limit / std::sqrt(std::norm(source.wanted));
  return (1 - left) * Matrix2d::Identity() + left * along * along.transpose();
}

}  // namespace

void CurrentLimits::couple(const std::vector<Complex>& effects) {
  coupling_.insert(coupling_.end(), effects.begin(), effects.end());
  factored_.clear();
}

// The search begins where the last one ended. Sources that have only a capacitor to feed end far on
// the other side of what they want at first.
bool CurrentLimits::settle() {
  if (search()) return true;
  for (const double start : {1, -10, -3, 10, -30}) {
    for (Source& source : sources) source.wanted = start * source.free;
    if (search()) return true;
  }
  return false;
}

bool CurrentLimits::search() {
  constexpr int most_rounds = 50;
  constexpr double precision = 1e-11;
  constexpr double slow = 0.1;
  constexpr double least_share = 1e-3;
  double error = find_errors();
  double reduction = 0;
  for (int round = 0; round < most_rounds && error > precision; ++round) {
    if (shortened_ != factored_ || reduction > slow) factor();
    find_step();
    const double before = error;
    double share = 1;
    go(share);
    error = find_errors();
    while (!(error < before) && share > least_share) {
      share /= 2;
      go(-share);
      error = find_errors();
    }
    reduction = error / before;
  }
  return error <= precision;
}

// Returns the errors together, per unit of the limits.
double CurrentLimits::find_errors() {
  constexpr double least_limit = 1e-6;
  const std::size_t count = sources.size();
  errors_.resize(count);
  shortened_.clear();
  for (std::size_t k = 0; k < count; ++k) {
    errors_[k] = sources[k].free - sources[k].wanted;
    if (sources[k].is_short()) shortened_.push_back(static_cast<int>(k));
  }
  for (const int j : shortened_) {
    const Complex excess = sources[j].excess();
    for (std::size_t k = 0; k < count; ++k) errors_[k] += times(coupling_[j * count + k], excess);
  }
  double sum = 0;
  for (std::size_t k = 0; k < count; ++k) {
    const double scale = std::max(sources[k].limit, least_limit);
    sum += std::norm(errors_[k]) / (scale * scale);
  }
  return std::sqrt(sum);
}

void CurrentLimits::factor() {
  const Eigen::Index size = 2 * shortened_.size();
  Eigen::MatrixXd jacobian = Eigen::MatrixXd::Identity(size, size);
  for (Eigen::Index column = 0; column < size; column += 2) {
    const int j = shortened_[column / 2];
    const Matrix2d derivative = derivative_of_excess(sources[j]);
    for (Eigen::Index row = 0; row < size; row += 2) {
      const Complex effect = coupling_[j * sources.size() + shortened_[row / 2]];
      jacobian.block<2, 2>(row, column) -= multiplication_by(effect) * derivative;
    }
  }
  inverse_.resize(size * size);
  Eigen::Map<Eigen::MatrixXd>(inverse_.data(), size, size) = jacobian.inverse();
  factored_ = shortened_;
}

void CurrentLimits::find_step() {
  const Eigen::Index size = 2 * shortened_.size();
  VectorXd errors(size);
  for (Eigen::Index k = 0; k < size; k += 2) {
    const Complex error = errors_[shortened_[k / 2]];
    errors.segment<2>(k) << error.real(), error.imag();
  }
  const VectorXd changes = Eigen::Map<Eigen::MatrixXd>(inverse_.data(), size, size) * errors;
  const std::size_t count = sources.size();
  for (Eigen::Index k = 0; k < size; k += 2) {
    const int j = shortened_[k / 2];
    const Vector2d excess = derivative_of_excess(sources[j]) * changes.segment<2>(k);
    for (std::size_t i = 0; i < count; ++i) {
      errors_[i] += times(coupling_[j * count + i], {excess.x(), excess.y()});
    }
  }
  for (Eigen::Index k = 0; k < size; k += 2)
    errors_[shortened_[k / 2]] = {changes[k], changes[k + 1]};
  step_ = errors_;
}

void CurrentLimits::go(double share) {
  for (std::size_t k = 0; k < sources.size(); ++k) sources[k].wanted += share * step_[k];
}

}  // namespace der::rms
