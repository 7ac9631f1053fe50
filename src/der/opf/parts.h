#pragma once

#include <vector>

#include "der/opf/opf.h"

namespace der::opf {

/// Some of the lines that leave the source, with all that hangs on them, as a problem of its own.
struct Part {
  OPFProblem problem;
  /// Where its units stand in the lists of the whole.
  std::vector<std::size_t> renewables, gensets, storages;
};

/// Each line of the source with units behind it, and before them all that is left. What a busbar
/// joins to the source without impedance or limit belongs to the source. Empty when there are
/// fewer than two such lines, and for problems that are to be refused.
std::vector<Part> parts_of(const OPFProblem& problem);

}  // namespace der::opf
