#pragma once

#include <optional>
#include <vector>

#include "base/series.h"
#include "der/feeder/loadflow3ph.h"

namespace der::loadflow3ph {

struct SeriesOptions {
  /// Available power of each unit, kW, one value for each step; a unit without a profile keeps its
  /// own.
  std::vector<std::optional<Series>> der_profiles;
  double dt_h = 1;         ///< length of a step, h
  double v_lowest = 0.95;  ///< band outside which the hours are counted, pu
  double v_highest = 1.05;
  Options load_flow = {};  ///< of every step, which sets `load_scale` itself
};

struct TimeSeries {
  struct Unit {
    Series p, q;  ///< kW and kvar, positive when the unit supplies them
    Series curt;  ///< kW that were available and not delivered
    double energy_kwh = 0;
    double energy_curt_kwh = 0;
  };

  Series v_min, v_max;           ///< over all phases of all buses, pu
  Series p_loss, q_loss;         ///< kW, kvar
  Series p_source, q_source;     ///< kW, kvar
  Series vuf_max;                ///< percent, 0 when no bus has all phases
  Series loading_max;            ///< percent, 0 without a rated branch
  std::vector<Series> v_bus_pu;  ///< for each step the mean voltage of each bus
  std::vector<Unit> units;       ///< in the order of the feeder
  double energy_loss_kwh = 0;
  double energy_source_kwh = 0;
  double hours_overvoltage = 0;
  double hours_undervoltage = 0;
};

/// One load flow for each value of the load profile, which multiplies the loads. Throws a
/// LoadFlowError for a step that does not converge, and a ValueError for more values than a study
/// may record.
TimeSeries time_series(const Feeder& feeder, const Series& load_profile,
                       const SeriesOptions& options = {});

}  // namespace der::loadflow3ph
