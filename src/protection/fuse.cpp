#include "circuit/equipment.h"
#include "protection/characteristics.h"
#include "protection/functions.h"

namespace protection {

constinit const ByCurrent fuse = {
    .order = [](const Dipole& settings, double phase, double) -> ByCurrent::Order {
      const double rated = std::max(equipment::number(settings, "fuseIn", 100), 1e-9);
      return {fuse_time(phase / rated), "gG"};
    },
    .curve_start =
        [](const Dipole& settings) { return 1.62 * equipment::number(settings, "fuseIn", 100); }};

}  // namespace protection
