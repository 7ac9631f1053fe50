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

// What a source wants that alone is shortened, where each unit that it delivers less makes it want
// `effect` more: (1 - effect) wanted + effect limit e^(j angle of wanted) = free.
Complex wanted_alone(const CurrentLimits::Source& source, Complex effect) {
  const Complex a = 1.0 - effect;
  const Complex b = effect * source.limit;
  const double half = (a * std::conj(b)).real();
  const double rest = std::norm(source.free) - std::norm(b);
  const double magnitude = (std::sqrt(half * half + std::norm(a) * rest) - half) / std::norm(a);
  return source.free * magnitude / (a * magnitude + b);
}

}  // namespace

void CurrentLimits::couple(const std::vector<Complex>& effects) {
  coupling_.insert(coupling_.end(), effects.begin(), effects.end());
  factored_.clear();
}

// The search begins where the last one ended. Two sources that push against each other may both
// want too much at first, though one of them ends within its limit. Sources that have only a
// capacitor to feed end far on the other side of what they want at first. Of several solutions a
// network takes the near one, not that at many times its voltage.
bool CurrentLimits::settle() {
  constexpr double near = 5;
  const double farthest = std::max(near, 2 * distance());
  std::vector<Source> nearest;
  double least = INF;
  const auto succeeds = [&] {
    if (!search() || distance() >= least) return false;
    least = distance();
    if (least <= farthest) return true;
    nearest = sources;
    return false;
  };
  if (succeeds()) return true;
  for (std::size_t alone = 0; alone < sources.size(); ++alone) {
    if (std::abs(sources[alone].free) <= sources[alone].limit) continue;
    shorten(alone);
    if (succeeds()) return true;
  }
  for (const double start : {1, -10, -3, 10, -30}) {
    for (Source& source : sources) source.wanted = start * source.free;
    if (succeeds()) return true;
  }
  if (nearest.empty()) return false;
  sources = nearest;
  return true;
}

// Begins where that source alone is shortened.
void CurrentLimits::shorten(std::size_t alone) {
  const Complex* effects = &coupling_[alone * sources.size()];
  sources[alone].wanted = wanted_alone(sources[alone], effects[alone]);
  const Complex excess = sources[alone].excess();
  for (std::size_t k = 0; k < sources.size(); ++k) {
    if (k != alone) sources[k].wanted = sources[k].free + effects[k] * excess;
  }
}

// By how much the sources want more than they would if none were shortened, or than their limits.
double CurrentLimits::distance() const {
  double largest = 0;
  for (const Source& source : sources) {
    largest =
        std::max(largest, std::abs(source.wanted) / std::max(source.limit, std::abs(source.free)));
  }
  return largest;
}

bool CurrentLimits::search() {
  constexpr int most_rounds = 50;
  constexpr double precision = 1e-11;
  constexpr double slow = 0.01;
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

// Returns the errors together, per unit of the limits or of what is wanted at first.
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
    const double scale = std::max({sources[k].limit, std::abs(sources[k].free), least_limit});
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
  const bool are_others = shortened_.size() < count;
  for (Eigen::Index k = 0; are_others && k < size; k += 2) {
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
