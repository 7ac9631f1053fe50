#include "platform/descriptor.h"

#include <poll.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

Descriptor::~Descriptor() {
  if (number_ >= 0) close(number_);
}

void allow_most_descriptors() {
  rlimit limit;
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0) throw_system_error("getrlimit");
  limit.rlim_cur = limit.rlim_max;
  if (setrlimit(RLIMIT_NOFILE, &limit) != 0) throw_system_error("setrlimit");
}

bool wait_for(int descriptor, short events, const Deadline& deadline) {
  for (;;) {
    pollfd entry{descriptor, events, 0};
    const int ready = poll(&entry, 1, deadline.milliseconds());
    if (ready > 0) return true;
    if (ready < 0 && errno != EINTR) throw_system_error("poll");
    if (deadline.passed()) return false;
  }
}

void throw_system_error(const std::string& action) {
  throw std::system_error(errno, std::generic_category(), action);
}
