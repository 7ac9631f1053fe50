#pragma once

#include "base/json.h"

namespace der::studies {

/// The dynamic simulation of a small network.
json::Object rms(const json::Object& document);

}  // namespace der::studies
