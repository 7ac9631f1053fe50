#pragma once

#include <vector>

#include "der/automation/ivvc_evaluator.h"

namespace der::ivvc {

/// Looks for the cheapest setting of a step, one control after the other, until none helps.
class Search {
 public:
  /// Begins with the setting of the step before. Each operation away from it costs a share of the
  /// objective there, however far the voltages are outside their band.
  /// `q_max` is the reactive power, kvar, that each unit has to offer; empty when they decide
  /// themselves.
  Search(Evaluator& evaluator, const std::vector<CapBank>& caps, const IVVCParams& params,
         const Setting& former, const std::vector<double>& q_max);

  const Setting& best() const { return best_; }
  /// The load flow of the best setting.
  LoadFlowResult& result() { return result_; }

 private:
  bool attempt(const Setting& setting);
  double value(const Setting& setting, const LoadFlowResult& result) const;
  void move_tap();
  void switch_bank(std::size_t bank);
  void set_reactive_power(std::size_t unit);

  Evaluator& evaluator_;
  const std::vector<CapBank>& caps_;
  const IVVCParams& params_;
  const Setting& former_;
  const std::vector<double>& q_max_;
  Setting best_;
  LoadFlowResult result_;
  double value_;
  double charge_;  // for each operation
};

}  // namespace der::ivvc
