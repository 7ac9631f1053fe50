#include "der/feeder/inverter.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"

namespace der {
namespace {

double clip(double x, double limit) { return std::min(std::max(x, -limit), limit); }

// What an apparent power leaves beside a power at right angles to it.
double remainder(double s, double used) { return std::sqrt(std::max(s * s - used * used, 0.0)); }

}  // namespace

double interp_curve(double v, const Curve& curve) {
  if (curve.empty()) throw value_error("courbe de réglage sans point");
  if (v <= curve.front().v) return curve.front().value;
  if (v >= curve.back().v) return curve.back().value;
  for (std::size_t k = 1; k < curve.size(); ++k) {
    const CurvePoint& low = curve[k - 1];
    const CurvePoint& high = curve[k];
    if (v < high.v) return low.value + (high.value - low.value) / (high.v - low.v) * (v - low.v);
  }
  return curve.back().value;
}

Inverter::Inverter(const DER& unit)
    : p_kw(unit.p_kw),
      q_kvar(unit.control.q_kvar),
      active_first_(unit.control.priority == "P"),
      s_kva_(unit.s_kva),
      p_rated_(unit.p_rated),
      p_min_pu_(unit.control.p_min_pu),
      vv_curve_(unit.control.vv_curve),
      vw_curve_(unit.control.vw_curve) {
  const std::string& mode = unit.control.mode;
  volt_watt_ = mode == "volt_watt" || mode == "vv_vw";
  if (mode == "pf") reactive_ = Reactive::power_factor;
  if (mode == "q") reactive_ = Reactive::fixed;
  if (mode == "volt_var" || mode == "vv_vw") reactive_ = Reactive::volt_var;
  const double tangent = std::tan(std::acos(std::clamp(unit.control.pf, 0.0, 1.0)));
  q_per_p_ = unit.control.absorb ? -tangent : tangent;
}

Complex Inverter::at(double v_pu) const {
  double p = p_kw;
  if (volt_watt_ && p > 0) {
    p = std::min(p, std::max(p_min_pu_, interp_curve(v_pu, vw_curve_)) * p_rated_);
  }
  double q = reactive_power(p, v_pu);
  if (active_first_) {
    p = clip(p, s_kva_);
    q = clip(q, remainder(s_kva_, p));
  } else {
    q = clip(q, s_kva_);
    p = clip(p, remainder(s_kva_, q));
  }
  return {p, q};
}

double Inverter::reactive_power(double p, double v_pu) const {
  switch (reactive_) {
    case Reactive::power_factor:
      return std::abs(p) * q_per_p_;
    case Reactive::fixed:
      return q_kvar;
    case Reactive::volt_var:
      return interp_curve(v_pu, vv_curve_) * s_kva_;
    case Reactive::none:
      break;
  }
  return 0;
}

}  // namespace der
