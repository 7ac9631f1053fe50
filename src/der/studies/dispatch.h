#pragma once

#include "base/json.h"

namespace der::studies {

/// The least-cost operation of a microgrid or of a site with a grid connection.
json::Object dispatch(const json::Object& document);

}  // namespace der::studies
