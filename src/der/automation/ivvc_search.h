#pragma once

#include <set>
#include <string_view>
#include <tuple>
#include <vector>

#include "der/automation/ivvc_evaluator.h"

namespace der::ivvc {

/// Looks for the cheapest setting of a step, one control after the other, until none helps.
class Search {
 public:
  /// Begins with the setting of the step before and leaves the best one. Each operation away from
  /// where it began costs a share of the objective there, however far the voltages are outside
  /// their band.
  /// `q_max` is the reactive power, kvar, that each unit has to offer; empty when they decide
  /// themselves.
  Search(Evaluator& evaluator, const std::vector<CapBank>& caps, const IVVCParams& params,
         const std::vector<double>& q_max);

 private:
  double value();
  bool improves();
  void move_tap();
  void switch_bank(std::size_t bank);
  void set_steps(std::size_t bank, int steps);
  void set_reactive_power(std::size_t unit, double q_max);

  Evaluator& evaluator_;
  const std::vector<CapBank>& caps_;
  const IVVCParams& params_;
  const Setting former_;
  int bank_operations_ = 0;  // of the present setting
  double charge_ = 0;        // for each operation
  double best_ = 0;          // value of the best setting
  /// What tells banks apart: their bus and size, their present steps and the former ones.
  using Likeness = std::tuple<std::string_view, double, int, int, int>;
  std::set<Likeness> in_vain_;  // tried since the last improvement
};

}  // namespace der::ivvc
