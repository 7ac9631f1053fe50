#include "der/opf/opf.h"

#include <algorithm>
#include <cmath>

#include "base/series.h"
#include "base/texts.h"
#include "der/opf/plan.h"
#include "der/opf/replay.h"

namespace der {
namespace {

// The largest difference to the losses of the load flow, in percent.
double largest_gap(const Series& losses, const Series& exact) {
  double largest = NAN;
  for (std::size_t step = 0; step < exact.size(); ++step) {
    const double gap = 100 * std::abs(losses[step] - exact[step]) / std::max(exact[step], 1e-6);
    largest = std::fmax(largest, gap);
  }
  return largest;
}

Indicators indicators(const opf::Plan& plan, double dt_h) {
  const OPFResult& result = plan.result;
  double loss = 0;
  double v_min = NAN;
  double v_max = NAN;
  for (std::size_t step = 0; step < result.loss_ac_kw.size(); ++step) {
    if (!std::isnan(result.loss_ac_kw[step])) loss += result.loss_ac_kw[step];
    v_min = std::fmin(v_min, result.v_min_ac[step]);
    v_max = std::fmax(v_max, result.v_max_ac[step]);
  }
  return {
      {"coût (F)", result.cost},
      {"énergie achetée (kWh)", sum(result.import_kw) * dt_h},
      {"pertes linéarisées (kWh)", sum(result.loss_lin_kw) * dt_h},
      {"pertes AC (kWh)", loss * dt_h},
      {"écart max pertes lin./AC (%)", largest_gap(result.loss_lin_kw, result.loss_ac_kw)},
      {"écart max pertes DistFlow/AC (%)",
       largest_gap(result.loss_quadratic_kw, result.loss_ac_kw)},
      {"Vmin AC (pu)", v_min},
      {"Vmax AC (pu)", v_max},
      {"variables", plan.columns},
      {"contraintes", plan.rows},
      {"entières", plan.integers},
      {"itérations", plan.solves},
  };
}

}  // namespace

OPFResult solve_opf(const OPFProblem& problem, const OPFOptions& options) {
  opf::Plan plan = opf::find_plan(problem, options);
  OPFResult& result = plan.result;
  const Series unknown(problem.load_profile.size(), NAN);
  opf::Replay replay{unknown, unknown, unknown};
  if (options.validate) replay = opf::replay(problem, result);
  result.loss_ac_kw = std::move(replay.loss_kw);
  result.v_min_ac = std::move(replay.v_min);
  result.v_max_ac = std::move(replay.v_max);
  result.kpi = indicators(plan, problem.dt_h);
  return std::move(result);
}

SeriesByName OPFResult::series(const OPFProblem& problem) const {
  // The first name keeps the units off "q_source".
  std::vector<std::string> names = {"source"};
  const auto add_names = [&](const auto& units, const char* kind) {
    int number = 0;
    for (const auto& unit : units) {
      ++number;
      names.push_back(unit.name.empty() ? kind + std::to_string(number) : unit.name);
    }
  };
  add_names(problem.renewables, "REN");
  add_names(problem.gensets, "DG");
  add_names(problem.storages, "BESS");
  names = texts::distinct(std::move(names));

  SeriesByName series = {
      {"load_kw", load_kw},   {"import", import_kw},     {"export", export_kw},
      {"q_source", q_source}, {"loss_lin", loss_lin_kw}, {"loss_quadratic", loss_quadratic_kw},
  };
  if (!unused_kw.empty()) series["unused"] = unused_kw;
  auto name = names.begin();
  for (std::size_t k = 0; k < renewables.size(); ++k) {
    series["p_" + *++name] = renewables[k].p;
    if (problem.renewables[k].reactive) series["q_" + *name] = renewables[k].q;
  }
  for (const Genset& set : gensets) {
    series["p_" + *++name] = set.p;
    series["q_" + *name] = set.q;
    series["u_" + *name] = set.u;
  }
  for (const Storage& battery : storages) {
    series["pc_" + *++name] = battery.pc;
    series["pd_" + *name] = battery.pd;
    series["soc_" + *name] = battery.soc;
    series["q_" + *name] = battery.q;
  }
  return series;
}

}  // namespace der
