#pragma once

#include <vector>

#include "bridge/metering/population.h"

namespace ami {

/// How well a way of finding theft does. Percentages without a base are NaN.
struct Score {
  int found = 0;    ///< customers that are suspect and steal
  int accused = 0;  ///< customers that are suspect and don't
  double precision = 0;
  double recall = 0;
};

/// What the operator of the network sees in the meters' data.
struct Detection {
  std::vector<double> missing;  ///< share of each station's energy that its meters lack
  std::vector<bool> abnormal;   ///< stations where that is too much
  /// Each customer's consumption after new thieves began over that before, beside the median of his
  /// station.
  std::vector<double> change;
  std::vector<bool> suspects;  ///< by the balance of the station and an inspection
  Score by_fall;               ///< of consumption alone
  Score by_fall_and_balance;
  Score by_inspection;
  std::vector<std::size_t> most_suspect;  ///< at most 15 customers, the largest falls first
};

Detection detect(const Population& population, const Settings& settings);

}  // namespace ami
