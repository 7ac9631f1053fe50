#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

/// The numbers of `std::mt19937_64`. The library's own version branches on a random bit for each of
/// them, which takes four times as long.
class MersenneTwister {
 public:
  explicit MersenneTwister(std::uint64_t seed);

  std::uint64_t operator()() {
    if (next_ == state_.size()) refill();
    std::uint64_t x = state_[next_++];
    x ^= (x >> 29) & 0x5555555555555555;
    x ^= (x << 17) & 0x71D67FFFEDA60000;
    x ^= (x << 37) & 0xFFF7EEE000000000;
    return x ^ (x >> 43);
  }

 private:
  void refill();

  std::array<std::uint64_t, 312> state_;
  std::size_t next_ = state_.size();
};
