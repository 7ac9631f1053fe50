#pragma once

#include <memory>

#include "nodal/method.h"

/// Corrects one bus after the other.
namespace gauss_seidel {

/// `accel` multiplies the corrections of load buses.
std::unique_ptr<Method> method(double accel = 1.0);

}  // namespace gauss_seidel
