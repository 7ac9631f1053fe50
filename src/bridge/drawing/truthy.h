#pragma once

#include <string_view>

#include "base/value.h"
#include "circuit/network.h"

/// A request value as yes or no: "true", "1", "1.0", "oui" and "yes" in any letter case are yes,
/// all else is no. The default is for a missing value only.
bool truthy(const Value& value, bool otherwise = false);

/// Reads it so, and warns of a word that is neither yes nor no, under the name `what`.
bool truthy(Network& network, std::string_view what, const Value& value, bool otherwise);
