#pragma once

#include <optional>

#include "der/milp/model.h"
#include "der/sizing/sizing.h"

namespace der::sizing {

using milp::Indices;

/// The hours of the typical days one after the other, the bad day last.
struct Hours {
  explicit Hours(const SizingProblem& problem);

  int count() const { return static_cast<int>(load.size()); }
  /// Hours of the year that the days stand for, times the value of each.
  double year(const Series& values) const;
  /// One row for each day.
  Days by_day(const Series& values) const;
  /// Every so many days from `first` on, each in the place of as many; with `hardest` also the day
  /// of the highest load, the last one, which may be the bad day, and `darkest` if given.
  Hours every(int days, int first, bool hardest = false, std::optional<int> darkest = {}) const;
  /// Lists of more than a week in open parts of at most that, each in the place of a day. Their
  /// length is a multiple of `step`. The few hours left at the end of a list don't count.
  Hours in_parts(int step) const;

  int of_day;            ///< hours that a day has
  bool is_open = false;  ///< a day may begin with more energy in the battery than it ends with
  Series day_weights;
  Series load;
  Series sun, wind;        ///< kW for each kW installed
  Series buying, selling;  ///< F/kWh
  Series weights;
};

/// The plant and its operation as a mixed-integer linear programme in kW, kWh and F for each year.
struct Plant {
  Plant(const SizingProblem& problem, const Hours& hours);

  /// Gives integer columns whole values that suit the others.
  void settle(Series& x) const;
  Indices sizes() const;

  milp::Model model{"sizing"};
  // Sizes, one column each.
  Indices pv, wt_n, bat_e, bat_p, dg_n;
  Indices grid;  ///< 1 when it is connected; empty, as gi and ge, where it cannot be
  // Operation, one column for each hour.
  Indices p_pv, p_wt, pc, pd, soc, n_on, p_dg, shed;
  Indices gi, ge;              ///< bought from the grid and sold to it
  Indices zb;                  ///< 1 where the battery may charge, 0 where it may discharge
  std::vector<int> year_rows;  ///< limits of what the days do together

 private:
  Indices add_size(const char* name, double most, bool integer, double cost);
  void add_sizes();
  void add_renewables();
  void add_battery();
  void add_gensets();
  void add_grid();
  void add_balance();
  void add_reserves();
  void add_limits();

  const SizingProblem& problem_;
  const Hours& hours_;
  Indices rg_, rb_;  // spinning reserve of the grid and the battery
};

}  // namespace der::sizing
