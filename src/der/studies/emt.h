#pragma once

#include "base/json.h"

namespace der::studies {

/// One inverter in instantaneous values: takes the document and returns the entries of the result.
json::Object emt(const json::Object& document);

}  // namespace der::studies
