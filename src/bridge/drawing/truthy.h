#pragma once

#include "base/value.h"

/// A request value as yes or no: "true", "1", "1.0", "oui" and "yes" in any letter case are yes,
/// all else is no. The default is for a missing value only.
bool truthy(const Value& value, bool otherwise);
