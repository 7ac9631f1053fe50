#pragma once

#include "base/json.h"

namespace der::studies {

/// The least-cost schedule of the units on a feeder.
json::Object opf(const json::Object& document);

}  // namespace der::studies
