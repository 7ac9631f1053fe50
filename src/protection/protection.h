#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "circuit/network.h"
#include "protection/device.h"
#include "shortcircuit/result.h"

/// Protection coordination: which devices clear a computed fault, when and why.
namespace protection {

struct Result {
  std::vector<Device> devices;       ///< in the order of the network
  std::optional<std::size_t> first;  ///< place of the device that trips first
  double margin = 0;                 ///< selectivity margin, s
  std::vector<std::string> warnings;
};

/// Absent when the network has no protective device. Each device that trips less than `margin`
/// seconds after the first one gives a warning.
std::optional<Result> evaluate(const Network& network, const ShortCircuitResult& fault,
                               const ElementValues& values, double margin = 0.3);

/// Writes the time, the current and whether it is the first into the tags of each device's switch.
void write_tags(const Result& result);

/// The "protection" section of the answer. Ik is the short-circuit current, A.
std::string section(const Result& result, double Ik);

}  // namespace protection
