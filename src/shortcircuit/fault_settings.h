#pragma once

#include <cstdint>
#include <string>

#include "request/request.h"

/// The fault that the header of a request describes.
struct FaultSettings {
  /// Throws a ShortCircuitError when something needed is missing.
  explicit FaultSettings(const Request& request);

  std::int64_t port = 0;
  std::int64_t neutral_port = 0;
  std::string type;      ///< one of iec60909::FAULT_TYPES
  std::string icc_type;  ///< "min" for the smallest short-circuit current
  std::string location;  ///< in the words of the client
  double Un = 0;         ///< V line to line
  double U_grid = 0;     ///< V, for the currents of converters
  double tolerance = 0;  ///< of the voltage, as a fraction

  bool minimum() const { return icc_type == "min"; }
  bool to_earth() const { return type == "1ph" || type == "2ph_to_ground"; }
  double c() const;     ///< voltage factor
  double cmax() const;  ///< that of the largest current
};
