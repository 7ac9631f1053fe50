#pragma once

#include <vector>

#include "base/complex.h"

namespace der::rms {

/// Voltage sources behind impedances that deliver no more than their limits: each the current that
/// its voltage and impedance give, shortened. What one does not deliver lowers the voltage at all
/// of them, so that they want more.
class CurrentLimits {
 public:
  struct Source {
    double limit;    ///< largest current
    Complex free;    ///< current while none is shortened
    Complex wanted;  ///< current before it is shortened: where to begin, then what was found

    bool is_short() const { return std::norm(wanted) > limit * limit; }
    /// What the limit takes away.
    Complex excess() const {
      return is_short() ? wanted * (1 - limit / std::sqrt(std::norm(wanted))) : 0;
    }
  };
  std::vector<Source> sources;

  bool is_ready() const { return !coupling_.empty(); }
  /// Takes what the sources want more when the next one delivers 1 less.
  void couple(const std::vector<Complex>& effects);

  /// Finds what all sources want.
  void settle();

 private:
  double find_errors();
  void factor();
  void correct();

  std::vector<Complex> coupling_;  ///< effects of each source in turn
  std::vector<int> shortened_;
  std::vector<Complex> errors_;  ///< between what the others make them want and `wanted`

  // Newton's method with a Jacobian that serves as long as it does.
  std::vector<int> factored_;  ///< the sources that were shortened then
  std::vector<double> inverse_;
};

}  // namespace der::rms
