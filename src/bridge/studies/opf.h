#pragma once

#include <string>

#include "request/request.h"

/// Finds the least-cost schedule of the drawn feeder's units within the limits of its voltages.
/// Returns the section `opf` of the answer, and leaves the schedule and the load flow of the step
/// with the highest load on the dipoles.
std::string solve_opf(Network& network, const Request& request);
