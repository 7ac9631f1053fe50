#include "der/feeder/time_series.h"

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/series.h"

namespace der::loadflow3ph {
namespace {

double largest_finite(const std::vector<double>& values) {
  double largest = 0;
  for (const double value : values) {
    if (std::isfinite(value)) largest = std::max(largest, value);
  }
  return largest;
}

void record_network(TimeSeries& series, const LoadFlowResult& result) {
  series.v_min.push_back(result.v_min().value);
  series.v_max.push_back(result.v_max().value);
  series.p_loss.push_back(result.losses().real());
  series.q_loss.push_back(result.losses().imag());
  series.p_source.push_back(result.S_source.real());
  series.q_source.push_back(result.S_source.imag());
  series.vuf_max.push_back(largest_finite(result.vuf_pct));
  series.loading_max.push_back(largest_finite(result.loading_pct));
  Series& buses = series.v_bus_pu.emplace_back();
  buses.reserve(result.v_pu.size());
  for (std::size_t k = 0; k < result.v_pu.size(); ++k) buses.push_back(result.v_mean(k));
}

void record_unit(TimeSeries::Unit& unit, double available, Complex delivered) {
  unit.p.push_back(delivered.real());
  unit.q.push_back(delivered.imag());
  unit.curt.push_back(std::max(available - delivered.real(), 0.0));
}

void add_up(TimeSeries& series, const SeriesOptions& options) {
  const auto hours = [&](const Series& values, auto outside) {
    return static_cast<double>(std::count_if(values.begin(), values.end(), outside)) * options.dt_h;
  };
  series.energy_loss_kwh = sum(series.p_loss) * options.dt_h;
  series.energy_source_kwh = sum(series.p_source) * options.dt_h;
  series.hours_overvoltage =
      hours(series.v_max, [&](double v) { return v > options.v_highest + v_tolerance; });
  series.hours_undervoltage =
      hours(series.v_min, [&](double v) { return v < options.v_lowest - v_tolerance; });
  for (TimeSeries::Unit& unit : series.units) {
    unit.energy_kwh = sum(unit.p) * options.dt_h;
    unit.energy_curt_kwh = sum(unit.curt) * options.dt_h;
  }
}

void require_lengths(const Feeder& feeder, const Series& load_profile,
                     const SeriesOptions& options) {
  for (std::size_t k = 0; k < options.der_profiles.size(); ++k) {
    const std::optional<Series>& available = options.der_profiles[k];
    if (!available || available->size() >= load_profile.size()) continue;
    throw index_error("profil de " + feeder.ders[k].name +
                      " trop court : " + std::to_string(available->size()) + " valeurs");
  }
}

void require_recordable(const Feeder& feeder, double steps) {
  // As text in an answer each takes several times its own memory.
  constexpr double most_values = 2e7;
  const double network = 8;  // series
  const double units = 3 * static_cast<double>(feeder.ders.size());
  if ((network + units + static_cast<double>(feeder.buses.size())) * steps <= most_values) return;
  throw value_error("trop de valeurs à enregistrer : réduire le nombre de pas");
}

}  // namespace

TimeSeries time_series(const Feeder& feeder, const Series& load_profile,
                       const SeriesOptions& options) {
  require_lengths(feeder, load_profile, options);
  require_recordable(feeder, static_cast<double>(load_profile.size()));
  TimeSeries series;
  series.units.resize(feeder.ders.size());
  if (load_profile.empty()) return series;

  Sweep sweep(feeder);
  std::vector<double> p_kw;  // available
  for (const DER& unit : feeder.ders) p_kw.push_back(unit.p_kw);
  for (std::size_t step = 0; step < load_profile.size(); ++step) {
    for (std::size_t k = 0; k < p_kw.size(); ++k) {
      if (k >= options.der_profiles.size() || !options.der_profiles[k]) continue;
      p_kw[k] = options.der_profiles[k]->at(step);
      sweep.set_power(k, p_kw[k]);
    }
    Options load_flow = options.load_flow;
    load_flow.load_scale = load_profile[step];
    const LoadFlowResult result = sweep.solve(load_flow);
    if (!result.converged) {
      throw LoadFlowError("pas " + std::to_string(step) + " : load flow non convergé");
    }
    record_network(series, result);
    for (std::size_t k = 0; k < series.units.size(); ++k) {
      record_unit(series.units[k], p_kw[k], result.S_der[k]);
    }
  }
  add_up(series, options);
  return series;
}

}  // namespace der::loadflow3ph
