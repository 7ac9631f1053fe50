#pragma once

#include <memory>

#include "nodal/method.h"

/// Corrects one bus after the other.
namespace gauss_seidel {

std::unique_ptr<Method> method();

}  // namespace gauss_seidel
