#pragma once

#include <vector>

#include "der/opf/programme.h"

namespace der::opf {

/// Keeps the currents of lines to what they may be, wherever a schedule can. Few lines are ever
/// near that, so only those are limited that a schedule has overloaded.
class Ampacities {
 public:
  /// Refers to the programme.
  explicit Ampacities(const Programme& programme) : programme_(programme) {}

  /// Limits the lines that a schedule overloads although its units could relieve them. False when
  /// there are no new ones.
  bool limit_overloaded(const Series& x, const Voltages& v);

  /// Adds the limits to a programme with the losses at these voltages. What is above them costs
  /// more than energy.
  void add_to(milp::Model& model, const Voltages& v) const;

 private:
  struct Limited {
    std::size_t branch;
    Series least;  ///< MVA at each step: no schedule comes below
  };

  double most(const Branch& branch, double v2) const;
  std::vector<Series> least_powers(const Series& x) const;

  const Programme& programme_;
  std::vector<Limited> limited_;
};

}  // namespace der::opf
