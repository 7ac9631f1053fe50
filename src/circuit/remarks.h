#pragma once

#include "circuit/network.h"

/// Adds a warning that names several elements, unless there are none.
void warn_of(Network& network, const char* text, std::vector<std::string> names);
