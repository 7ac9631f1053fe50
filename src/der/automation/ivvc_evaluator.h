#pragma once

#include <vector>

#include "der/automation/ivvc.h"
#include "der/feeder/loadflow3ph.h"

namespace der::ivvc {

/// What a strategy decides on at a step.
struct Setting {
  int tap = 0;
  std::vector<int> steps;  ///< of each bank
  std::vector<double> q;   ///< kvar of each unit, where the strategy sets it
};

/// Tries settings on a feeder by its load flows.
class Evaluator {
 public:
  /// What decides on the reactive power of the units.
  enum class Control { own, volt_var, setting };

  Evaluator(const Feeder& feeder, const std::vector<CapBank>& caps, const IVVCParams& params);
  Evaluator(const Evaluator&) = delete;
  Evaluator& operator=(const Evaluator&) = delete;

  /// Begins a strategy.
  void start(Control control);
  /// Goes to a step of the profile.
  void set_step(double load_scale, const std::vector<double>& p_kw);

  /// Throws a LoadFlowError when the load flow does not converge.
  LoadFlowResult run(const Setting& setting);

  /// What is made small, kW: the losses, or the power drawn at the source.
  double objective(const LoadFlowResult& result) const;
  /// The same with a charge for voltages outside their band.
  double cost(const LoadFlowResult& result) const;

  int n_eval() const { return n_eval_; }

 private:
  void set_tap(int tap);
  double violation(const LoadFlowResult& result) const;

  IVVCParams params_;
  Feeder feeder_;  // with a load for each bank behind the others
  std::size_t first_bank_;
  std::vector<bool> behind_tap_;  // buses
  loadflow3ph::Sweep sweep_;
  Control control_ = Control::own;
  double load_scale_ = 1;
  int n_eval_ = 0;
};

}  // namespace der::ivvc
