#include "bridge/studies/ivvc.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/texts.h"
#include "bridge/drawing/megawatts.h"
#include "bridge/drawing/profile.h"
#include "bridge/drawing/strict.h"
#include "bridge/studies/ivvc_controls.h"
#include "request/answer_format.h"

namespace {

using namespace der::ivvc;
using answer_format::esc;
using answer_format::fmt;

IVVCParams read_params(const Request& request, const DrawnControls& controls) {
  const auto whole = [&](const char* tag, double otherwise) {
    const double value = strict::number(request, tag, otherwise);
    return static_cast<int>(std::clamp(value, -1000.0, 1000.0));
  };
  IVVCParams params{.cvr = strict::text(request, "ivvc-objective") == "cvr",
                    .v_min = strict::number(request, "v-min", 0.95),
                    .v_max = strict::number(request, "v-max", 1.05),
                    .tap_min = whole("ivvc-tap-min", -8),
                    .tap_max = whole("ivvc-tap-max", 8),
                    .tap_step = strict::number(request, "ivvc-tap-step", 0.625) / 100,
                    .oltc = controls.oltc};
  const Value zip = request.header("ivvc-zip");
  const auto* shares = zip.get_if<Value::Numbers>();
  if (shares && shares->size() == 3) params.zip_ = {(*shares)[0], (*shares)[1], (*shares)[2]};
  for (std::size_t k = 0; k < controls.drawn.units.size(); ++k) {
    const der::DER& unit = controls.drawn.feeder.ders[k];
    auto& range = params.ranges.emplace_back();
    if (!controls.drawn.units[k]->isVarCompensator()) continue;
    const der::Curve& curve = unit.control.vv_curve;  // from the lowest voltage to the highest
    range = {unit.s_kva * curve.back().value, unit.s_kva * curve.front().value};
  }
  if (controls.changer) {
    const tapchanger::TapChanger& changer = *controls.changer;
    const bool rises = controls.oltc->faces_load;  // the voltage with the position
    params.tap_min = rises ? changer.pmin - changer.pos : changer.pos - changer.pmax;
    params.tap_max = rises ? changer.pmax - changer.pos : changer.pos - changer.pmin;
  }
  return params;
}

void warn(Network& network, const DrawnControls& controls) {
  if (controls.banks.empty() && controls.drawn.feeder.ders.empty()) {
    network.warnOnce(
        "aucun gradin de condensateurs ni onduleur : seul le régleur en charge est optimisé");
  }
  if (controls.changer) {
    const auto& changer = *controls.changer;
    network.warnOnce(texts::format(
        "IVVC : la prise du transformateur %s est réglée (crans %d à %d, pas %s %)",
        {changer.name, changer.pmin, changer.pmax, numbers::significant(changer.pct, 3)}));
  }
}

/// The positions of the tap changer, or the taps of the source's voltage.
Series positions(const StrategyResult& strategy, const DrawnControls& controls) {
  Series positions = strategy.tap;
  if (controls.oltc) {
    for (double& tap : positions) tap = controls.oltc->position(static_cast<int>(tap));
  }
  return positions;
}

/// Writes the section of the answer.
class Report {
 public:
  void add(const StrategyResult& strategy);
  void compare(const StrategyResult& without, const StrategyResult& with);
  void add_series(const std::string& name, const Series& series) {
    answer_format::append_named(text_, "series", name, answer_format::list(series));
  }
  void add_indicator(const std::string& name, double value) {
    answer_format::append_named(text_, "kpi", name, fmt(value));
  }
  void add_line(std::string_view tag, std::string_view text) {
    answer_format::append_line(text_, tag, text);
  }
  std::string text() const { return "<ivvc>\n" + text_ + "</ivvc>\n"; }

 private:
  std::string text_;
};

void Report::add(const StrategyResult& strategy) {
  const std::string code(strategy.code);
  text_ += "<strategy code=\"" + code + "\">" + esc(strategy.title) + "</strategy>\n";
  for (const auto& [name, value] : strategy.kpi) {
    add_indicator(code + " " + name, value.number().value());
  }
  add_series(code + " Vmin", strategy.v_min);
  add_series(code + " Vmax", strategy.v_max);
  add_series(code + " pertes (MW)", megawatts(strategy.p_loss));
  add_series(code + " P poste (MW)", megawatts(strategy.p_source));
}

void Report::compare(const StrategyResult& without, const StrategyResult& with) {
  const auto reduction = [&](const char* energy) {
    const double before = without.kpi.at(energy).number().value();
    const double saved = before - with.kpi.at(energy).number().value();
    return before == 0 ? 0 : 100 * saved / std::abs(before);
  };
  const std::string code(with.code);
  add_indicator(code + " réduction des pertes (%)", reduction("pertes (kWh)"));
  add_indicator(code + " réduction de l'énergie appelée (%)",
                reduction("énergie appelée au poste (kWh)"));
}

std::string report(const IVVCResult& result, const DrawnControls& controls, double dt_h,
                   const std::string& objective) {
  Report report;
  report.add_line("time-step", fmt(dt_h));
  report.add_line("objective", esc(objective));
  for (const StrategyResult& strategy : result.strategies) report.add(strategy);
  const StrategyResult& best = result.strategies.back();
  report.add_series("S3 prise du régleur", positions(best, controls));
  std::vector<std::string> names;
  for (const CapBank& bank : controls.banks) names.push_back(bank.name);
  names = texts::distinct(std::move(names));
  for (std::size_t k = 0; k < names.size(); ++k) {
    report.add_series("S3 gradins " + names[k], best.cap[k]);
  }
  for (std::size_t k = 1; k < result.strategies.size(); ++k) {
    report.compare(result.strategies.front(), result.strategies[k]);
  }
  report.add_indicator("load flows calculés", result.n_eval);
  return report.text();
}

void show_on_drawing(const Topology& topology, const DrawnControls& controls,
                     const StrategyResult& best) {
  for (Dipole* dipole : topology.bus_dipoles) {
    const int node = *dipole->getBusIndex();
    const auto bus = controls.drawn.buses[node];
    Series v = bus ? scaled(best.v_bus[*bus], topology.kv[node]) : Series(best.v_min.size());
    dipole->V = std::ranges::max(v);
    dipole->out_tags = {{"Vt", std::move(v)}};
  }
  for (std::size_t k = 0; k < controls.drawn.units.size(); ++k) {
    auto& tags = controls.drawn.units[k]->out_tags;
    tags["Pt"] = megawatts(best.p_der[k]);
    tags["Qt"] = megawatts(best.q_der[k]);
  }
  for (std::size_t k = 0; k < controls.banks.size(); ++k) {
    controls.bank_dipoles[k]->out_tags["Qt"] =
        megawatts(scaled(best.cap[k], controls.banks[k].q_step_kvar));
  }
  if (controls.changer) {
    const double position = positions(best, controls).back();
    auto& tags = controls.changer->d->out_tags;
    tags["tap-pos"] = position;
    tags["tap-ratio"] = 1 + position * controls.changer->pct / 100;
  }
}

}  // namespace

std::string solve_ivvc(Network& network, const Request& request) {
  const Topology topology(network);
  const Series load_profile =
      profile(request.header("load-profile", 1.0), {}, "load-profile").value();
  const double dt_h = time_step(request);
  const std::string objective = strict::text(request, "ivvc-objective", "losses");
  const DrawnControls controls = find_controls(topology, {load_profile.size(), dt_h});
  warn(network, controls);
  const IVVCResult result = run_ivvc(controls.drawn.feeder, load_profile, controls.drawn.available,
                                     controls.banks, read_params(request, controls), dt_h);
  show_on_drawing(topology, controls, result.strategies.back());
  return report(result, controls, dt_h, objective);
}
