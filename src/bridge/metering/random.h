#pragma once

#include <cstdint>
#include <random>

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

  /// Of mean 0 and standard deviation 1.
  double normal();
  double normal(double mean, double deviation) { return mean + deviation * normal(); }

 private:
  std::mt19937_64 generator_;
  double next_normal_ = 0;
  bool has_next_ = false;
};
