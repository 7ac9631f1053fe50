#pragma once

#include <cstdint>

#include "base/series.h"
#include "request/request.h"

namespace ami {

enum class Technology { g3plc, cellular };

/// What a request asks of the metering study.
struct Settings {
  /// Throws a refusal for what the study does not cover, and a ValueError for what is no number
  /// or impossible.
  explicit Settings(const Request& request);

  std::uint64_t seed;
  Series load_profile;  ///< multiplies the loads; repeats with its own length
  double dt_h;          ///< between two of its values, h
  double step_min;      ///< between two records of a meter
  int days;
  double fraud_rate;    ///< share of a station's customers that steal
  double fraud_factor;  ///< mean share of its consumption that such a customer hides
  int fraud_start;      ///< day from which new ones do, counted from 0
  double meter_error;   ///< twice the standard deviation of the meters' errors
  double drop;  ///< fall of a customer's consumption, beside its neighbours', that is suspect
  double zone_threshold;  ///< share of a station's energy that may be missing
  Technology technology;
  double old_share;      ///< of those who steal: they do so from the first day on
  double honest_change;  ///< share of the honest customers whose consumption falls
  double peer_low;       ///< share of its level below which an inspected customer is suspect

  // Reading the meters
  double hop_m;      ///< distance that one hop of power-line carrier bridges
  double lv_radius;  ///< m, of the area around a concentrator
  double p_hop;      ///< probability that one attempt of a frame passes one hop
  int retries;
  double rate_kbps;
  double cell_success;  ///< probability that one attempt of a frame passes the cellular link

  double step_h() const { return step_min / 60; }
  int steps() const { return steps_; }
  int steps_per_day() const { return steps_per_day_; }
  /// First step at which new thieves hide consumption; `steps()` when none do.
  int fraud_step() const { return fraud_step_; }

 private:
  int steps_;
  int steps_per_day_;
  int fraud_step_;
};

/// The profile, whose values stand `dt_h` apart, at every step of the study: straight between its
/// values, and from the last one to the first.
Series upsample(const Series& profile, double dt_h, double step_h, int steps);

}  // namespace ami
