#pragma once

#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "protection/device.h"
#include "protection/fault.h"

/// The protective functions that a device may have. Each has a file of its own and a row in the
/// table of functions.cpp.
namespace protection {

/// A function that decides by the currents of its switch alone, and so has a time-current curve.
struct ByCurrent {
  struct Order {
    double delay = INF;  ///< s, without the breaker; infinite when the relay stays still
    std::string reason;
  };
  /// Currents in primary amperes as the relay sees them.
  Order (*order)(const Dipole& settings, double phase, double residual);
  /// Where the time-current curve begins, A; 0 when nothing is set.
  double (*curve_start)(const Dipole& settings);
};

/// A function that looks at more: it fills in what the device measures and lets it trip.
using ByFault = void (*)(Device& device, const FaultValues& values, const Fault& fault,
                         std::vector<std::string>& warnings);

using Function = std::variant<ByCurrent, ByFault>;

/// The function of a kind, or nullptr for a kind that nobody knows.
const Function* function_of(std::string_view kind);

extern const ByCurrent fuse;
extern const ByCurrent overcurrent;
extern const ByCurrent trip_unit;
void distance(Device&, const FaultValues&, const Fault&, std::vector<std::string>& warnings);
void transformer_differential(Device&, const FaultValues&, const Fault&,
                              std::vector<std::string>& warnings);
void line_differential(Device&, const FaultValues&, const Fault&,
                       std::vector<std::string>& warnings);
void directional_earth_fault(Device&, const FaultValues&, const Fault&,
                             std::vector<std::string>& warnings);

}  // namespace protection
