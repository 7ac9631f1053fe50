#pragma once

#include <string>
#include <vector>

#include "base/ordered_map.h"
#include "base/value.h"

/// One value for each step of a study.
using Series = std::vector<double>;

/// Results over a study's steps, and single figures, under the names that their reader sees.
using SeriesByName = OrderedMap<std::string, Series>;
using Indicators = OrderedMap<std::string, Value>;
