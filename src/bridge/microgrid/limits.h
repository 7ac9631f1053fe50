#pragma once

#include "request/request.h"

namespace microgrid {

/// What an island has to keep to. The frequencies follow the nominal one where the request gives
/// none.
struct Limits {
  Limits(const Request& request, double f_nom);

  double f_nom;         ///< Hz
  double f_min, f_max;  ///< Hz
  double f_band;        ///< Hz, of the final frequency around the nominal one
  double settle_band;   ///< Hz, around the frequency at which the island settles
  double settle_max;    ///< s
  double rocof_max;     ///< Hz/s
  double rocof_window;  ///< s
  double v_min, v_max;  ///< pu
  double v_window;      ///< s after a disturbance in which voltages are not judged
  double resync_max;    ///< s until the island is back at the grid
  double ens_max;       ///< % of the load's energy that may not be served
};

}  // namespace microgrid
