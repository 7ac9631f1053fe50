#pragma once

#include <cstdint>
#include <span>

#include "bridge/metering/mersenne_twister.h"

/// Random numbers that are the same for a seed everywhere: the generator is that of the standard,
/// and what is made of its numbers stands here, since the distributions of the libraries differ.
/// Each subject of a study has a stream of its own, whatever the others draw.
class Random {
 public:
  Random(std::uint64_t seed, std::uint64_t subject);

  /// From 0 on, below 1.
  double uniform() { return static_cast<double>(generator_() >> 11) * 0x1p-53; }
  double uniform(double low, double high) { return low + (high - low) * uniform(); }

  /// Both bounds included.
  int integer(int low, int high) {
    return low + static_cast<int>(uniform() * (static_cast<double>(high) - low + 1));
  }

  /// Fills in numbers of mean 0 and standard deviation 1.
  void normal(std::span<double> values);
  double normal(double mean, double deviation) {
    double value = 0;
    normal({&value, 1});
    return mean + deviation * value;
  }

 private:
  MersenneTwister generator_;
  double next_normal_ = 0;
  bool has_next_ = false;
};
