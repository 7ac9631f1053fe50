#pragma once

#include <vector>

#include "der/opf/programme.h"

namespace der::opf {

/// What a squared current may be off by, MVA²/kV²: ten times the tolerance of the solver.
inline constexpr double least_current = 1e-6;

/// What keeps the squared current of each branch and step at or above (P² + Q²) / kv²: tangents of
/// this parabola, found at the powers of the solutions that lie below it. They don't depend on
/// voltages, so all of them hold for the next programme, too.
class Tangents {
 public:
  explicit Tangents(const Programme& programme);

  /// Adds all that were found so far, in the order in which they were.
  void add_found(milp::Model& model) const;

  /// Adds a tangent wherever the solution lies below the parabola. False when it does nowhere.
  bool add_broken(milp::Model& model, const Series& x);

  /// Whether a squared current stands well above its parabola: the schedule burns energy in a line
  /// because that pays.
  bool are_exceeded(const Series& x) const;

 private:
  /// A branch at a step.
  struct Place {
    int P, Q, L;  // columns
    double ohm;
  };
  struct Tangent {
    Place place;
    Complex power;  // where it touches, MVA
  };

  void add(milp::Model& model, const Tangent& tangent) const;

  double kv2_;  // nominal voltage, squared
  std::vector<Place> places_;
  std::vector<Tangent> found_;
};

}  // namespace der::opf
