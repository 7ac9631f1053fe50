#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "circuit/network.h"

/// Zero-sequence mutual coupling of lines that run side by side. The elements that are sections of
/// a line say so in their `extra` entries.
namespace mutual {

/// lineId names the line of a section, lineSpan the part of the line's length that it covers,
/// mutual0 the couplings of the line: "other line;Rm;Xm;sense", separated by "|".
inline constexpr std::string_view SECTION_TAGS[] = {"lineId", "lineSpan", "mutual0"};

/// Lets the network couple its branches when a section asks for it. Warnings go to the list, which
/// must outlive the network, each time the circuit is solved.
void enable(Network& network, std::vector<std::string>& warnings);

/// The coupled sections of a network whose branches have been found.
std::vector<MutualPair> resolve(const Network& network, std::vector<std::string>& warnings);

/// Leaves out the groups of coupled branches whose impedances don't say how they share a current,
/// and warns of them.
std::vector<MutualPair> solvable(const std::vector<MutualPair>& pairs,
                                 const std::vector<Equivalent>& equivalents,
                                 std::vector<std::string>& warnings);

/// Adds to the voltage of each section what the currents of the others induce in it.
void add_induced_voltages(const std::vector<MutualPair>& pairs);

/// One item of mutual0: a line coupled over its whole length by Zm, which is absent when it is
/// unreadable.
struct Coupling {
  std::string line;
  std::optional<Complex> Zm;
  std::string sense;  ///< "same" or "opposite"; otherwise the ends of the lines decide
};
std::vector<Coupling> parse_specs(std::string_view text);

}  // namespace mutual
