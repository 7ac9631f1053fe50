#pragma once

#include <vector>

#include "der/opf/programme.h"

namespace der::opf {

/// What a squared power may be off by, in the programme's unit: ten times the tolerance of the
/// solver.
inline constexpr double least_square = 1e-6;

/// The rows of which few ever matter, so that a programme gets them as its solutions break them:
/// - the squared current of each branch and step is at least (P² + Q²) / square: tangents of this
///   parabola at the powers of the solutions that lie below it;
/// - an inverter supplies what its rating allows: a regular polygon inside the circle P² + Q² = s²,
///   with corners where P or Q is 0.
/// None depends on voltages, so all that were found hold for the next programme, too.
class Cuts {
 public:
  explicit Cuts(const Programme& programme);

  /// Adds all that were found so far, in the order in which they were.
  void add_found(milp::Model& model) const;

  /// Adds those that the solution breaks. False when there are none.
  bool add_broken(milp::Model& model, const Series& x);

 private:
  /// A branch at a step.
  struct Current {
    int P, Q, L;  // columns
  };
  /// An inverter at a step.
  struct Rating {
    int p, q;  // columns
    double s;  // MVA
  };
  struct Cut {
    std::vector<milp::Coefficient> entries;
    double least;
  };

  void add_tangents(const Series& x);
  void add_sides(const Series& x);

  double square_;  // as the programme has it
  std::vector<Current> currents_;
  std::vector<Rating> ratings_;
  std::vector<Cut> found_;
};

}  // namespace der::opf
