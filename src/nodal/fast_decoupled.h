#pragma once

#include <memory>

#include "nodal/method.h"

/// One constant matrix for the angles and one for the magnitudes.
namespace fast_decoupled {

std::unique_ptr<Method> method();

}  // namespace fast_decoupled
