#pragma once

#include <string>
#include <utility>

#include "base/deadline.h"

/// Owns an open file, socket or process handle of the system.
class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor();

  int get() const { return number_; }

 private:
  int number_ = -1;
};

/// Lets this process open as many descriptors as the system allows, which is often a thousand times
/// what it starts with.
void allow_most_descriptors();

/// Waits until one of the events of poll(2) has come, or the other side has gone; false when the
/// time is up.
bool wait_for(int descriptor, short events, const Deadline& deadline);

/// Throws the system's last error, with what was being done.
[[noreturn]] void throw_system_error(const std::string& action);
