#pragma once

#include <string>

#include "der/milp/budget.h"
#include "der/opf/cuts.h"
#include "der/opf/laterals.h"

namespace der::opf {

/// Why a programme has no point, in words for the user: the worst voltage that no schedule keeps
/// within its limits, with its bus and step. Empty when voltages are not the reason.
std::string unkept_voltage(const Programme& programme, const Voltages& v, const Laterals& laterals,
                           milp::Model model, Cuts& cuts, milp::Budget budget);

/// The highest voltage of a step, in such words.
std::string highest_voltage(const Programme& programme, const Voltages& v, int step);

}  // namespace der::opf
