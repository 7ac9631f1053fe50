#include "platform/console.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <string>

#include "platform/descriptor.h"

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

// The pipe or terminal behind a standard stream, opened once more: writing to it then never blocks,
// while the stream's own flags, which other programs share, stay as they are. None for a file,
// which doesn't block.
Descriptor reopened(int stream) {
  struct stat state;
  if (fstat(stream, &state) != 0 || S_ISREG(state.st_mode)) return {};
  const std::string path = "/proc/self/fd/" + std::to_string(stream);
  return Descriptor(open(path.c_str(), O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
}

void write_line(int stream, std::string_view line) {
  const Descriptor own = reopened(stream);
  const int descriptor = own.get() >= 0 ? own.get() : stream;
  const std::string text = without_control_characters(line.substr(0, longest)) + '\n';
  std::string_view rest = text;
  while (!rest.empty()) {
    pollfd console{descriptor, POLLOUT, 0};
    given_up[stream] = poll(&console, 1, given_up[stream] ? 0 : patience_ms) == 0;
    if (given_up[stream]) return;
    const ssize_t written = write(descriptor, rest.data(), rest.size());
    if (written < 0 && errno != EINTR && errno != EAGAIN) return;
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
