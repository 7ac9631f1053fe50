#pragma once

#include <optional>
#include <string>

#include "circuit/network.h"
#include "shortcircuit/result.h"

/// What a calculation hands to the answer besides the results that stand on the network.
struct Outcome {
  std::string error;                     ///< why the calculation failed; empty when it did not
  std::optional<ShortCircuitResult> sc;  ///< the fault that was computed
  std::string sections;                  ///< further result sections, as complete lines
  bool shows_buses = false;              ///< whether the values of every bus are given
};

/// Writes the answer to a calculation request: status, message, result sections, one block for each
/// dipole, and the line "end". An error in the outcome or on the network makes it an error answer,
/// which holds no results but the buses' values.
std::string build_response(const Network& network, const Outcome& outcome = {});
