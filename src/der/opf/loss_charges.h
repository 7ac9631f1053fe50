#pragma once

#include <vector>

#include "der/opf/programme.h"

namespace der::opf {

/// A line at a step.
struct Place {
  std::size_t branch;
  int step;
};

/// Where a schedule burns energy in the lines because that pays: the squared current stands well
/// above what the powers make of it.
std::vector<Place> burning(const Programme& programme, const Series& x);

/// By how much the squared current of each branch lowers the voltages behind it, kV²: as less power
/// through all lines up to there would.
Series voltage_drops(const Programme& programme);

/// What losses are charged besides the energy that they take, so that no schedule burns energy in
/// the lines where that pays. Where one does, a squared current costs as much as it could save,
/// less what the powers of the schedule before make of it: that leaves the losses that have to be
/// nearly free, and all other lines alone. With each schedule the powers come nearer to the best
/// ones.
class LossCharges {
 public:
  explicit LossCharges(const Programme& programme);

  /// To the columns of a programme with the losses at these voltages.
  void add_to(milp::Model& model, const Voltages& v) const;

  /// False when one of them is as high as makes sense.
  bool raise(const std::vector<Place>& places);

  /// Charges all lines. No schedule is as good then, but the first one is found soon.
  void raise_all();

  /// Takes the powers of a schedule. False when they are about those that it was found with.
  bool follow(const Series& x);

 private:
  const Programme& programme_;
  double least_;                              // F/kWh
  Series savings_;                            // F/kWh ohm, by branch
  std::vector<Series> factors_;               // of what they save; 0 where nothing burns
  std::vector<std::vector<Complex>> powers_;  // MVA
};

}  // namespace der::opf
