#pragma once

#include <span>

#include "der/feeder/feeder.h"

/// Feeders to try studies on. Each call makes a new one.
namespace cases {

struct Branch {
  int from, to;
  double r, x;          ///< ohm
  double p_kw, q_kvar;  ///< load behind it
};

/// The balanced distribution feeder of 33 buses that is used for comparisons: 202.7 kW of losses
/// and 0.9131 pu at bus 18.
extern const std::span<const Branch> IEEE33;
der::Feeder ieee33(double kv = 12.66);

/// A 400 V feeder behind a transformer of 250 kVA: 400 m of cable, loads that differ from phase to
/// phase, photovoltaics on three roofs.
der::Feeder lv_feeder_unbalanced();

}  // namespace cases
