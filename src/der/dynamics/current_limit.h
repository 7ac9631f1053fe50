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

  bool is_coupled() const { return !coupling_.empty(); }
  /// Takes what each source wants more when the next one delivers 1 less.
  void couple(const std::vector<Complex>& effects);

  /// Finds what all sources want. False when that fails.
  bool settle();

 private:
  bool search();
  void shorten(std::size_t alone);
  double distance() const;
  double find_errors();
  void factor();
  void find_step();
  void go(double share);

  std::vector<Complex> coupling_;  ///< effects of each source in turn
  std::vector<int> shortened_;
  std::vector<Complex> errors_;  ///< what the others make them want, less `wanted`

  // Newton's method with a Jacobian that stays as long as it serves.
  std::vector<int> factored_;  ///< the sources that were shortened then
  std::vector<double> inverse_;
  std::vector<Complex> step_;
};

}  // namespace der::rms
