#include "der/automation/ivvc_evaluator.h"

#include <algorithm>
#include <cmath>

namespace der::ivvc {
namespace {

// The feeder of the study. A bank is a load of one step.
Feeder prepared(Feeder feeder, const std::vector<CapBank>& caps, const IVVCParams& params) {
  if (params.cvr) {
    for (Load& load : feeder.loads) {
      if (load.follows_load_factor) load.zip_ = params.zip_;
    }
  }
  for (const CapBank& bank : caps) {
    Load& step = feeder.add_load(
        Load::balanced(bank.bus, 0, -bank.q_step_kvar, bank.name, {.z = 1, .i = 0, .p = 0}));
    step.follows_load_factor = false;
  }
  return feeder;
}

std::vector<bool> buses_behind(const Feeder& feeder,
                               const std::optional<RegulatedTransformer>& oltc) {
  std::vector<bool> behind(feeder.buses.size());
  if (!oltc) return behind;
  behind[*feeder.buses.place(feeder.transformers.at(oltc->transformer).to)] = true;
  const FeederTree tree(feeder);
  for (const int bus : tree.order) {
    if (tree.parent[bus] && behind[*tree.parent[bus]]) behind[bus] = true;
  }
  return behind;
}

}  // namespace

Evaluator::Evaluator(const Feeder& feeder, const std::vector<CapBank>& caps,
                     const IVVCParams& params)
    : params_(params),
      feeder_(prepared(feeder, caps, params)),
      first_bank_(feeder.loads.size()),
      behind_tap_(buses_behind(feeder_, params.oltc)),
      sweep_(feeder_) {}

void Evaluator::start(Control control) {
  control_ = control;
  for (std::size_t k = 0; k < feeder_.ders.size(); ++k) {
    DER unit = feeder_.ders[k];
    if (control == Control::volt_var) unit.control.mode = "volt_var";
    if (control == Control::setting) unit.control = {.mode = "q"};
    sweep_.inverters[k] = Inverter(unit);
  }
}

void Evaluator::set_step(double load_scale, const std::vector<double>& p_kw) {
  load_scale_ = load_scale;
  for (std::size_t k = 0; k < p_kw.size(); ++k) sweep_.inverters[k].p_kw = p_kw[k];
}

LoadFlowResult Evaluator::run(const Setting& setting) {
  set_tap(setting.tap);
  for (std::size_t k = 0; k < setting.steps.size(); ++k) {
    sweep_.scale_load(first_bank_ + k, setting.steps[k]);
  }
  if (control_ == Control::setting) {
    for (std::size_t k = 0; k < setting.q.size(); ++k) sweep_.inverters[k].q_kvar = setting.q[k];
  }
  LoadFlowResult result = sweep_.solve({.load_scale = load_scale_});
  ++n_eval_;
  if (!result.converged) throw LoadFlowError("load flow non convergé");
  return result;
}

void Evaluator::set_tap(int tap) {
  if (!params_.oltc) {
    sweep_.set_source(feeder_.v_source_pu + tap * params_.tap_step);
    return;
  }
  const RegulatedTransformer& oltc = *params_.oltc;
  const auto ratio = [&](int position) { return 1 + position * oltc.pct / 100; };
  const double change = ratio(oltc.position(tap)) / ratio(oltc.pos0);
  const double raised = oltc.faces_load ? change : 1 / change;  // voltage behind the taps
  Transformer moved = feeder_.transformers[oltc.transformer];
  moved.kv1 /= raised;
  moved.r_pct += (raised * raised - 1) * oltc.ahead_pct.real();
  moved.x_pct += (raised * raised - 1) * oltc.ahead_pct.imag();
  sweep_.replace_transformer(moved);
}

double Evaluator::objective(const LoadFlowResult& result) const {
  return params_.cvr ? result.S_source.real() : result.losses().real();
}

double Evaluator::cost(const LoadFlowResult& result) const {
  constexpr double weight = 50;  // of 1 pu outside the band, in the power of all loads
  return objective(result) +
         weight * std::max(1.0, std::abs(result.S_load.real())) * violation(result);
}

// Per unit. The buses ahead of the tap changer and those behind it count apart, so that a voltage
// that it can't change hides none that it can.
double Evaluator::violation(const LoadFlowResult& result) const {
  double low[2] = {0, 0};
  double high[2] = {0, 0};
  for (std::size_t bus = 0; bus < behind_tap_.size(); ++bus) {
    const int side = behind_tap_[bus] ? 1 : 0;
    for (const double v : result.v_pu[bus]) {  // a missing phase is NaN and compares as false
      if (v < params_.v_min - low[side]) low[side] = params_.v_min - v;
      if (v > params_.v_max + high[side]) high[side] = v - params_.v_max;
    }
  }
  return low[0] + low[1] + high[0] + high[1];
}

}  // namespace der::ivvc
