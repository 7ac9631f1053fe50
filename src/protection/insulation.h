#pragma once

#include <optional>
#include <string>
#include <vector>

#include "circuit/network.h"
#include "shortcircuit/result.h"

/// Insulation coordination: whether the surge arresters of a network stand a fault and protect the
/// equipment behind them.
namespace insulation {

struct Arrester {
  std::string name;
  std::optional<double> k;           ///< earth-fault factor; absent without a healthy phase
  std::optional<double> tov;         ///< temporary overvoltage, kV phase to earth
  double ueq = 0;                    ///< lightning voltage at the protected equipment, kV
  std::optional<double> m_li, m_si;  ///< margins against lightning and switching impulses
  bool ok = true;
};

struct Result {
  std::vector<Arrester> arresters;  ///< in the order of the network
  std::vector<std::string> warnings;
};

/// Absent when the network has no arrester. Writes the tags of each arrester.
std::optional<Result> evaluate(Network& network, const ShortCircuitResult& fault);

/// The "insulation" section of the answer.
std::string section(const Result& result);

}  // namespace insulation
