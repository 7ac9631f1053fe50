#include "der/dynamics/battery.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "base/error.h"

namespace der {
namespace {

constexpr double nominal_cell_v = 3.2;
constexpr double cell_ah = 280;  // of the cells that the resistances are given for

void require_positive(const std::string& name, double value) {
  if (value > 0) return;
  const std::string message = "batterie : " + name + " doit être positif";
  throw value == 0 ? division_error(message) : value_error(message);
}

void require_ascending(const std::vector<OcvPoint>& ocv) {
  const auto not_above = [](const OcvPoint& a, const OcvPoint& b) { return !(a.soc < b.soc); };
  if (!ocv.empty() && std::adjacent_find(ocv.begin(), ocv.end(), not_above) == ocv.end()) return;
  throw value_error("batterie : ocv doit donner des états de charge croissants");
}

int cells_in_series(const BatteryData& data) {
  if (data.n_series > 0) return data.n_series;
  if (std::isnan(data.v_dc_nom)) throw value_error("batterie : v_dc_nom n'est pas un nombre");
  return static_cast<int>(std::clamp(std::nearbyint(data.v_dc_nom / nominal_cell_v), 1.0, 1e9));
}

double clip(double value, const Battery::PowerWindow& window) {
  return std::min(std::max(value, window.charge), window.discharge);
}

}  // namespace

Battery::Battery(BatteryData data) : data_(std::move(data)) {
  require_positive("capacity_kwh", data_.capacity_kwh);
  require_positive("r0_cell", data_.r0_cell);
  require_positive("r1_cell", data_.r1_cell);
  require_positive("c1_cell", data_.c1_cell);
  require_positive("eta_conv", data_.eta_conv);
  require_ascending(data_.ocv);
  data_.n_series = cells_in_series(data_);
  q_ah_ = data_.capacity_kwh * 1000 / (data_.n_series * nominal_cell_v);
  const double series_per_parallel = data_.n_series / (q_ah_ / cell_ah);
  r0_ = data_.r0_cell * series_per_parallel;
  r1_ = data_.r1_cell * series_per_parallel;
  c1_ = data_.c1_cell / series_per_parallel;
}

double Battery::voc(double soc) const {
  const std::vector<OcvPoint>& ocv = data_.ocv;
  const auto above = std::upper_bound(
      ocv.begin(), ocv.end(), soc, [](double s, const OcvPoint& point) { return s < point.soc; });
  if (above == ocv.begin()) return data_.n_series * ocv.front().volts;
  if (above == ocv.end()) return data_.n_series * ocv.back().volts;
  const OcvPoint& below = *(above - 1);
  const double slope = (above->volts - below.volts) / (above->soc - below.soc);
  return data_.n_series * (below.volts + slope * (soc - below.soc));
}

double Battery::terminal_voltage(double i, const State& state) const {
  return voc(state.soc) - r0_ * i - state.v1;
}

Battery::Flow Battery::current_for_power(double p_dc_w, const State& state) const {
  const double e = voc(state.soc) - state.v1;
  const double transferable = e * e / (4 * r0_);
  const double p = std::min(p_dc_w, 0.999 * transferable);
  return {(e - std::sqrt(std::max(e * e - 4 * r0_ * p, 0.0))) / (2 * r0_), p};
}

Battery::PowerWindow Battery::power_limits_kw(const State& state) const {
  const double e = voc(state.soc) - state.v1;
  PowerWindow window{0, 0};
  if (state.soc < data_.soc_max) {
    const double rise = data_.v_cell_max * data_.n_series - e;
    const double i = std::min(i_max(), std::max(rise / r0_, 0.0));
    window.charge = -std::min((e + r0_ * i) * i / 1000 / data_.eta_conv, data_.p_max_kw);
  }
  if (state.soc > data_.soc_min) {
    const double drop = e - data_.v_cell_min * data_.n_series;
    const double i = std::min(i_max(), std::max(drop / r0_, 0.0));
    window.discharge =
        std::min(std::max(e - r0_ * i, 0.0) * i / 1000 * data_.eta_conv, data_.p_max_kw);
  }
  return window;
}

double Battery::ac_to_dc(double p_ac_kw) const {
  return p_ac_kw >= 0 ? p_ac_kw / data_.eta_conv : p_ac_kw * data_.eta_conv;
}

Battery::Derivatives Battery::derivatives(double p_ac_kw, const State& state) const {
  const double i = current_for_power(ac_to_dc(p_ac_kw) * 1000, state).i;
  return {-i / (3600 * q_ah_), i / c1_ - state.v1 / (r1_ * c1_), i};
}

Battery::Profile Battery::simulate(const Series& p_ac_kw, double dt_s, State& state) const {
  const double steps = std::max(1.0, std::ceil(dt_s / 10));
  const double h = dt_s / steps;
  const double decay = std::exp(-h / (r1_ * c1_));
  Profile profile;
  for (const double asked : p_ac_kw) {
    const double held = clip(asked, power_limits_kw(state));
    double p = 0;
    double i = 0;
    for (double step = 0; step < steps; ++step) {
      p = clip(held, power_limits_kw(state));
      const Derivatives change = derivatives(p, state);
      i = change.i;
      const double dissipated = r0_ * i * i + state.v1 * state.v1 / r1_;
      const double converted = std::abs(p - terminal_voltage(i, state) * i / 1000);
      profile.losses_kwh += (dissipated / 1000 + converted) * h / 3600;
      state.soc += change.soc * h;
      state.v1 = r1_ * i + (state.v1 - r1_ * i) * decay;  // exact for a constant current
    }
    profile.p.push_back(p);
    profile.soc.push_back(state.soc);
    profile.v.push_back(terminal_voltage(i, state));
    profile.i.push_back(i);
  }
  return profile;
}

}  // namespace der
