#pragma once

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>

#include "platform/child_process.h"
#include "platform/memory.h"

/// A job that does what its text says, for tests of what becomes of a process.
inline std::string obey(std::string_view order) {
  const std::size_t blank = order.find(' ');
  const std::string_view verb = order.substr(0, blank);
  const std::string rest(blank == std::string_view::npos ? "" : order.substr(blank + 1));
  if (verb == "say") return rest;
  if (verb == "fail") throw std::runtime_error(rest);
  if (verb == "die") std::_Exit(1);
  if (verb == "hang") {
    for (;;) pause();
  }
  if (verb == "count") {
    static int texts = 0;
    return std::to_string(++texts);
  }
  if (verb == "pid") return std::to_string(getpid());
  if (verb == "megabytes") return std::to_string(memory::held() >> 20);
  if (verb == "descriptors") {
    std::string open;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
      open += entry.path().filename().string() + ' ';
    }
    return open;
  }
  if (verb == "delegate") {
    // Kept, so that it lives as long as this process.
    static std::unique_ptr<ChildProcess> child;
    child = std::make_unique<ChildProcess>("obey");
    child->send(rest, 60);
    return child->receive(Deadline::never())->text;
  }
  throw std::invalid_argument(std::string(order));
}
