#pragma once

#include <array>
#include <string_view>

#include "base/complex.h"

/// The formulas of IEC 60909-0 and of symmetrical components. Currents over the sequences stand in
/// the order zero, positive, negative.
namespace iec60909 {

inline constexpr std::array<std::string_view, 4> FAULT_TYPES = {"3ph", "2ph_isolated",
                                                                "2ph_to_ground", "1ph"};

/// Voltage factor c at a nominal voltage in V, line to line. A low-voltage network may rise by the
/// tolerance, a fraction of it.
double voltage_factor(double Un, std::string_view icc_type = "max", double tolerance = 0.06);

/// Whether the words of the client, in any of its languages, place a fault far from generators.
bool far_from_generators(std::string_view location);

/// Peak factor for the impedance seen from the fault.
double kappa(Complex Z);

/// Currents from the network into a fault, E being the voltage before it (phase to neutral). A
/// fault of one phase is on phase a, one of two phases on b and c. An infinite Z0 is no way to
/// earth. Throws a ShortCircuitError for an unknown type.
std::array<Complex, 3> sequence_fault_currents(std::string_view fault_type, Complex E, Complex Z1,
                                               Complex Z2, Complex Z0);

}  // namespace iec60909
