#include "platform/console.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <string>

namespace console {
namespace {

// How long a line waits for a reader that has fallen behind. After one in vain the next don't wait,
// until he reads again.
constexpr int patience_ms = 100;
std::atomic<bool> given_up[STDERR_FILENO + 1];
// With the line's end, what a pipe that has room takes at once and in one piece.
constexpr std::size_t longest = PIPE_BUF - 1;

std::string without_control_characters(std::string_view line) {
  std::string clean(line);
  for (std::size_t k = 0; k < clean.size(); ++k) {
    const auto byte = [&](std::size_t place) { return static_cast<unsigned char>(clean[place]); };
    if (byte(k) < 0x20 || byte(k) == 0x7F) clean[k] = ' ';
    // The second set, U+0080 to U+009F, which some terminals obey as well.
    if (byte(k) == 0xC2 && k + 1 < clean.size() && byte(k + 1) >= 0x80 && byte(k + 1) < 0xA0) {
      clean[k] = clean[k + 1] = ' ';
    }
  }
  return clean;
}

void write_line(int descriptor, std::string_view line) {
  const std::string text = without_control_characters(line.substr(0, longest)) + '\n';
  std::string_view rest = text;
  while (!rest.empty()) {
    pollfd console{descriptor, POLLOUT, 0};
    given_up[descriptor] = poll(&console, 1, given_up[descriptor] ? 0 : patience_ms) == 0;
    if (given_up[descriptor]) return;
    const ssize_t written = write(descriptor, rest.data(), rest.size());
    if (written < 0 && errno != EINTR) return;
    if (written > 0) rest.remove_prefix(static_cast<std::size_t>(written));
  }
}

}  // namespace

void prepare() {
  std::signal(SIGPIPE, SIG_IGN);
  int lowest = 0;
  while (lowest >= 0 && lowest <= STDERR_FILENO) lowest = open("/dev/null", O_RDWR);
  if (lowest > STDERR_FILENO) close(lowest);
}

void print(std::string_view line) { write_line(STDOUT_FILENO, line); }

void report(std::string_view line) { write_line(STDERR_FILENO, line); }

}  // namespace console
