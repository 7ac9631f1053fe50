#pragma once

#include <array>
#include <vector>

#include "bridge/metering/population.h"

namespace ami {

/// One object of a record of the load profile, after DLMS/COSEM.
struct RecordedObject {
  const char* code;  ///< OBIS
  const char* label;
  int bytes;
};
inline constexpr std::array<RecordedObject, 5> OBIS = {{
    {"0.0.1.0.0.255", "horloge (date et heure de l'enregistrement)", 14},
    {"0.0.96.10.1.255", "mot d'état du compteur (statut)", 3},
    {"1.0.1.8.0.255", "index énergie active importée A+ (Wh)", 5},
    {"1.0.2.8.0.255", "index énergie active exportée A− (Wh)", 5},
    {"1.0.32.7.0.255", "tension instantanée phase L1 (V)", 3},
}};

/// How the meters' data of a day reach the concentrators.
struct Reading {
  int bytes_per_day = 0;  ///< of one meter
  /// By station: probability that all data of a meter's day arrive, mean over its meters, and the
  /// time to collect them, s.
  std::vector<double> completeness;
  std::vector<double> collection;
  // Means over all meters
  double mean_completeness = 0;
  double hops = 0;
  double latency = 0;  ///< of one frame, s
};

Reading read_meters(const std::vector<Station>& stations, const Settings& settings);

}  // namespace ami
