#include "platform/files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <ctime>
#include <stdexcept>
#include <system_error>

#include "platform/descriptor.h"

namespace files {
namespace {

constexpr mode_t owner_only = 0600;

std::int64_t nanoseconds(const timespec& time) {
  return std::int64_t{time.tv_sec} * 1'000'000'000 + time.tv_nsec;
}

std::string content_of(const Descriptor& file, const std::string& path) {
  std::string content;
  std::array<char, 65536> buffer;
  for (;;) {
    const ssize_t count = ::read(file.get(), buffer.data(), buffer.size());
    if (count == 0) return content;
    if (count < 0 && errno != EINTR) throw_system_error(path);
    if (count > 0) content.append(buffer.data(), static_cast<std::size_t>(count));
  }
}

void write_all(const Descriptor& file, std::string_view text, const std::string& path) {
  while (!text.empty()) {
    const ssize_t count = ::write(file.get(), text.data(), text.size());
    if (count < 0 && errno != EINTR) throw_system_error(path);
    if (count > 0) text.remove_prefix(static_cast<std::size_t>(count));
  }
}

// Opens the file and waits until nobody else edits it.
Descriptor open_locked(const std::string& path, Missing missing) {
  const int create = missing == Missing::is_created ? O_CREAT : 0;
  Descriptor file(open(path.c_str(), O_RDWR | O_CLOEXEC | create, owner_only));
  if (file.get() < 0) throw_system_error(path);
  while (flock(file.get(), LOCK_EX) != 0) {
    if (errno != EINTR) throw_system_error(path);
  }
  struct stat state;
  if (fstat(file.get(), &state) != 0) throw_system_error(path);
  if (!S_ISREG(state.st_mode)) throw std::runtime_error(path + " : ce n'est pas un fichier");
  return file;
}

}  // namespace

bool Stamp::settled() const {
  constexpr std::int64_t coarsest_step = 2'000'000'000;
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  return nanoseconds(now) - std::max(modified, changed) > coarsest_step;
}

std::optional<Stamp> stamp(const std::string& path) {
  struct stat state;
  if (stat(path.c_str(), &state) != 0) return std::nullopt;
  return Stamp{nanoseconds(state.st_mtim), nanoseconds(state.st_ctim), state.st_size, state.st_ino,
               state.st_dev};
}

std::string read(const std::string& path) {
  const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (file.get() < 0) throw_system_error(path);
  flock(file.get(), LOCK_SH);  // not in the middle of an edit
  return content_of(file, path);
}

void write(const std::string& path, std::string_view text) {
  const Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
  if (file.get() < 0) throw_system_error(path);
  write_all(file, text, path);
}

void edit(const std::string& path, Missing missing,
          const std::function<std::string(const std::string&)>& change) {
  const Descriptor file = open_locked(path, missing);
  const std::string old = content_of(file, path), text = change(old);
  // On a full disk nothing is written, rather than a part.
  const auto size = static_cast<off_t>(text.size());
  if (text.size() > old.size()) {
    errno = posix_fallocate(file.get(), 0, size);
    if (errno != 0) throw_system_error(path);
  }
  if (lseek(file.get(), 0, SEEK_SET) < 0) throw_system_error(path);
  write_all(file, text, path);
  if (ftruncate(file.get(), size) != 0 || fsync(file.get()) != 0) throw_system_error(path);
}

}  // namespace files
