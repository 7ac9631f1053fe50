#pragma once

#include <utility>

#include "base/series.h"
#include "base/units.h"

/// From the kW, kvar and kWh of the studies to the MW, Mvar and MWh of drawings and answers.
inline Series megawatts(Series kw) { return scaled(std::move(kw), 1 / kilo); }
