#include "der/dynamics/current_limit.h"

#include <Eigen/Dense>

namespace der::rms {
namespace {

using Eigen::Matrix2d;
using Eigen::Vector2d;

Vector2d pair(Complex z) { return {z.real(), z.imag()}; }

Matrix2d multiplication_by(Complex z) {
  return Matrix2d{{z.real(), -z.imag()}, {z.imag(), z.real()}};
}

// How the excess follows what the source wants: in full along it, less across it.
Matrix2d derivative_of_excess(const LimitedSource& source) {
  const Vector2d along = pair(source.wanted).normalized();
  const double left = source.limit / std::sqrt(std::norm(source.wanted));
  return (1 - left) * Matrix2d::Identity() + left * along * along.transpose();
}

/// Newton's method on what the sources want. An excess that is missing lowers the voltage at every
/// source, so that it wants more; only the shortened ones have an excess.
class Settlement {
 public:
  Settlement(std::vector<LimitedSource>& sources, LinearNetwork& network)
      : sources_(sources), network_(network), errors_(sources.size()) {}

  /// How far the sources are from what the present excesses make them want, per unit of their
  /// limits.
  double find_errors() {
    shortened_.clear();
    for (std::size_t k = 0; k < sources_.size(); ++k) {
      if (sources_[k].is_short()) shortened_.push_back(&sources_[k]);
      errors_[k] = sources_[k].free - sources_[k].wanted;
    }
    for (const LimitedSource* source : shortened_) add_effect(source->excess(), *source);
    double largest = 0;
    for (std::size_t k = 0; k < sources_.size(); ++k) {
      largest = std::max(largest, std::sqrt(std::norm(errors_[k])) / sources_[k].limit);
    }
    return largest;
  }

  void correct() {
    const Eigen::Index size = 2 * shortened_.size();
    Eigen::MatrixXd jacobian = Eigen::MatrixXd::Identity(size, size);
    Eigen::VectorXd changes(size);
    for (Eigen::Index j = 0; j < size; j += 2) {
      const LimitedSource& source = *shortened_[j / 2];
      changes.segment<2>(j) = pair(errors_[&source - sources_.data()]);
      const Matrix2d derivative = derivative_of_excess(source);
      for (Eigen::Index i = 0; i < size; i += 2) {
        const Complex effect = effect_on(*shortened_[i / 2], source);
        jacobian.block<2, 2>(i, j) -= multiplication_by(effect) * derivative;
      }
    }
    changes = jacobian.partialPivLu().solve(changes).eval();
    for (Eigen::Index j = 0; j < size; j += 2) {
      const Vector2d change = derivative_of_excess(*shortened_[j / 2]) * changes.segment<2>(j);
      add_effect({change.x(), change.y()}, *shortened_[j / 2]);
    }
    for (std::size_t k = 0; k < sources_.size(); ++k) sources_[k].wanted += errors_[k];
  }

 private:
  /// What one source wants more for each unit that another does not deliver.
  Complex effect_on(const LimitedSource& source, const LimitedSource& missing) {
    return times(source.y, network_.response(missing.port)[source.port]);
  }
  void add_effect(Complex excess, const LimitedSource& of) {
    for (std::size_t k = 0; k < sources_.size(); ++k) {
      errors_[k] += times(effect_on(sources_[k], of), excess);
    }
  }

  std::vector<LimitedSource>& sources_;
  LinearNetwork& network_;
  std::vector<Complex> errors_;
  std::vector<const LimitedSource*> shortened_;
};

}  // namespace

void settle(std::vector<LimitedSource>& sources, LinearNetwork& network) {
  constexpr int most_rounds = 50;
  constexpr double precision = 1e-11;
  Settlement settlement(sources, network);
  for (int round = 0; round < most_rounds && settlement.find_errors() > precision; ++round) {
    settlement.correct();
  }
}

}  // namespace der::rms
