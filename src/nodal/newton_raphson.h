#pragma once

#include <memory>

#include "nodal/method.h"

/// Newton-Raphson in polar coordinates.
namespace newton_raphson {

std::unique_ptr<Method> method();

}  // namespace newton_raphson
