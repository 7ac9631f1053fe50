#pragma once

#include "base/json.h"

namespace der::studies {

/// The plant that serves the load of typical days at the least yearly cost.
json::Object sizing(const json::Object& document);

}  // namespace der::studies
