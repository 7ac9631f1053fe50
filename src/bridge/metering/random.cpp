#include "bridge/metering/random.h"

#include <cmath>

namespace {

// Spreads neighbouring numbers over all values (the finaliser of splitmix64).
std::uint64_t mix(std::uint64_t x) {
  x += 0x9E3779B97F4A7C15;
  x = (x ^ x >> 30) * 0xBF58476D1CE4E5B9;
  x = (x ^ x >> 27) * 0x94D049BB133111EB;
  return x ^ x >> 31;
}

}  // namespace

Random::Random(std::uint64_t seed, std::uint64_t subject) : generator_(mix(mix(seed) ^ subject)) {}

// Marsaglia's polar method gives two at a time.
double Random::normal() {
  if (has_next_) {
    has_next_ = false;
    return next_normal_;
  }
  double x = 0, y = 0, square = 0;
  do {
    x = 2 * uniform() - 1;
    y = 2 * uniform() - 1;
    square = x * x + y * y;
  } while (square >= 1 || square == 0);
  const double factor = std::sqrt(-2 * std::log(square) / square);
  next_normal_ = y * factor;
  has_next_ = true;
  return x * factor;
}
