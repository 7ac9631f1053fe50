#include "bridge/metering/mersenne_twister.h"

#include <tuple>

namespace {

constexpr std::size_t shift = 156;
constexpr std::uint64_t lower = 0x7FFFFFFF;  // the lowest 31 bits

// The upper bits of one word and the lower ones of the next, divided by x in the field of the
// generator's polynomial.
std::uint64_t twist(std::uint64_t word, std::uint64_t next) {
  const std::uint64_t joined = (word & ~lower) | (next & lower);
  return (joined >> 1) ^ ((0 - (joined & 1)) & 0xB5026F5AA96619E9);
}

}  // namespace

MersenneTwister::MersenneTwister(std::uint64_t seed) {
  state_[0] = seed;
  for (std::size_t k = 1; k < state_.size(); ++k) {
    state_[k] = 6364136223846793005 * (state_[k - 1] ^ (state_[k - 1] >> 62)) + k;
  }
}

void MersenneTwister::refill() {
  constexpr std::size_t size = std::tuple_size_v<decltype(state_)>;
  for (std::size_t k = 0; k < size - shift; ++k) {
    state_[k] = state_[k + shift] ^ twist(state_[k], state_[k + 1]);
  }
  for (std::size_t k = size - shift; k < size - 1; ++k) {
    state_[k] = state_[k + shift - size] ^ twist(state_[k], state_[k + 1]);
  }
  state_[size - 1] = state_[shift - 1] ^ twist(state_[size - 1], state_[0]);
  next_ = 0;
}
