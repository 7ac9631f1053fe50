#include "platform/signals.h"

#include <csignal>

namespace signals {
namespace {

sigset_t stops() {
  sigset_t set;
  sigemptyset(&set);
  sigaddset(&set, SIGINT);
  sigaddset(&set, SIGTERM);
  return set;
}

}  // namespace

void hold_stops() {
  std::signal(SIGHUP, SIG_IGN);
  const sigset_t set = stops();
  pthread_sigmask(SIG_BLOCK, &set, nullptr);
}

int wait_for_stop() {
  const sigset_t set = stops();
  int signal = 0;
  sigwait(&set, &signal);
  return 128 + signal;
}

}  // namespace signals
