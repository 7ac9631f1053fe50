#include "bridge/microgrid/limits.h"

#include "bridge/drawing/strict.h"

namespace microgrid {
namespace {

struct Row {
  const char* tag;
  double Limits::*limit;
  double usual;  ///< at 50 Hz
  bool follows_frequency = false;
};

const Row rows[] = {
    {"mg-f-min", &Limits::f_min, 47.5, true},
    {"mg-f-max", &Limits::f_max, 51.5, true},
    {"mg-f-band", &Limits::f_band, 0.5, true},
    {"mg-settle-band", &Limits::settle_band, 0.1, true},
    {"mg-settle-max", &Limits::settle_max, 5},
    {"mg-rocof-max", &Limits::rocof_max, 2},
    {"mg-rocof-window", &Limits::rocof_window, 0.5},
    {"mg-v-min", &Limits::v_min, 0.88},
    {"mg-v-max", &Limits::v_max, 1.1},
    {"mg-v-window", &Limits::v_window, 0.2},
    {"mg-resync-max", &Limits::resync_max, 10},
    {"mg-ens-max", &Limits::ens_max, 0.1},
};

}  // namespace

Limits::Limits(const Request& request, double f_nominal) : f_nom(f_nominal) {
  for (const Row& row : rows) {
    const double usual = row.follows_frequency ? row.usual * f_nominal / 50 : row.usual;
    this->*row.limit = strict::number(request, row.tag, usual);
  }
}

}  // namespace microgrid
