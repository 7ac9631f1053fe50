#pragma once

#include <numeric>
#include <string>
#include <vector>

#include "base/ordered_map.h"
#include "base/value.h"

/// One value for each step of a study.
using Series = std::vector<double>;

inline double sum(const Series& series) {
  return std::accumulate(series.begin(), series.end(), 0.0);
}

inline Series scaled(Series series, double factor) {
  for (double& value : series) value *= factor;
  return series;
}

/// Step by step; both must have the same steps.
inline Series difference(Series series, const Series& subtracted) {
  for (std::size_t k = 0; k < series.size(); ++k) series[k] -= subtracted[k];
  return series;
}

/// Results over a study's steps, and single figures, under the names that their reader sees.
using SeriesByName = OrderedMap<std::string, Series>;
using Indicators = OrderedMap<std::string, Value>;
