#pragma once

#include <vector>

#include "der/opf/programme.h"

namespace der::opf {

/// The squared current of a branch that delivers this power, kA² at three times the phases;
/// infinite when it can't deliver that much from this squared voltage.
double squared_current(const Branch& branch, Complex delivered, double v2);

/// What flows where no schedule changes anything: in the lines that lead to no unit. As soon as
/// their voltages are known, about, their loads say all, and a programme needs no columns for them:
/// the bus where they branch off draws their power, and its voltage keeps theirs within the limits.
class Laterals {
 public:
  /// Throws an InfeasibleError when they can't carry their loads. Refers to the programme.
  Laterals(const Programme& programme, const Voltages& v);

  /// What leaves a bus for its loads and the laterals that begin there, MVA, at each step.
  const std::vector<Complex>& drawn(int bus) const { return drawn_[bus]; }

  /// The limits of a bus, so that the buses behind it keep to theirs: squared voltages, kV².
  const Series& lowest(int bus) const { return lowest_[bus]; }
  const Series& highest(int bus) const { return highest_[bus]; }

  /// Completes voltages that lack those of the laterals.
  void add_voltages(Voltages& v) const;

  /// What is lost in all of them, kW at each step, with currents at these voltages.
  Series loss(const Voltages& v) const;

 private:
  void find_flow(const Branch& branch, const Series& v);

  const Programme& programme_;
  std::vector<std::vector<Complex>> drawn_;
  std::vector<Series> lowest_, highest_;
  // By the bus that a lateral leads to.
  std::vector<Series> power_;  // squared, of the branch at the side of the source, MVA²
  std::vector<Series> drop_;   // of the squared voltage, kV²
};

}  // namespace der::opf
