#include "platform/child_process.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

extern "C" {  // glibc 2.36 forgets to say so
#include <sys/pidfd.h>
}

#include <array>
#include <cerrno>
#include <cmath>
#include <csignal>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <system_error>
#include <thread>

#include "platform/console.h"
#include "platform/memory.h"

namespace {

// How a child tells itself from a start by hand, and where it finds its end of the socket.
constexpr const char* child_option = "--child-job";
constexpr int child_socket = 3;

// How long a child may pause in the middle of a reply.
constexpr double reply_patience = 5;
// How long a child without work keeps the memory of the last one, since to get it anew may take as
// long as the next calculation. It is enough for a network of some 20,000 elements; one that has
// taken more gives all back after a moment.
constexpr double idle_seconds = 60;
constexpr std::size_t usual_memory = 128 << 20;
constexpr double moment_seconds = 1;
// How long the system may take to clear a killed process away.
constexpr double burial_seconds = 2;

struct Message {
  std::uint64_t note = 0;  // with a text for a job its time in ms, with a reply whether it failed
  std::string text;
};

// What stands before the text of a message.
struct Header {
  std::uint64_t size = 0;
  std::uint64_t note = 0;
};

// The functions for messages serve both sides. They return false when the other side has not moved
// for `patience` seconds, and throw a ChildStopped when it has gone. How long a large text takes as
// a whole depends on how busy the machine is.
bool send_bytes(int socket, std::string_view rest, double patience) {
  while (!rest.empty()) {
    const ssize_t count = send(socket, rest.data(), rest.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    if (count >= 0) {
      rest.remove_prefix(static_cast<std::size_t>(count));
    } else if (errno != EAGAIN && errno != EINTR) {
      throw ChildStopped();
    } else if (!wait_for(socket, POLLOUT, Deadline(patience))) {
      return false;
    }
  }
  return true;
}

bool send_message(int socket, std::uint64_t note, std::string_view text, double patience) {
  const Header header{text.size(), note};
  return send_bytes(socket, {reinterpret_cast<const char*>(&header), sizeof header}, patience) &&
         send_bytes(socket, text, patience);
}

bool receive_bytes(int socket, char* data, std::size_t size, double patience) {
  while (size > 0) {
    const ssize_t count = recv(socket, data, size, MSG_DONTWAIT);
    if (count > 0) {
      data += count;
      size -= static_cast<std::size_t>(count);
    } else if (count == 0 || (errno != EAGAIN && errno != EINTR)) {
      throw ChildStopped();
    } else if (!wait_for(socket, POLLIN, Deadline(patience))) {
      return false;
    }
  }
  return true;
}

bool receive_message(int socket, Message& message, double patience) {
  Header header;
  if (!receive_bytes(socket, reinterpret_cast<char*>(&header), sizeof header, patience)) {
    return false;
  }
  message.note = header.note;
  message.text.resize(header.size);
  return receive_bytes(socket, message.text.data(), message.text.size(), patience);
}

Message run_job(Job job, const Message& order) {
  const CalculationDeadline deadline(Deadline(static_cast<double>(order.note) / 1000));
  try {
    return {false, job(order.text)};
  } catch (const std::exception& failure) {
    console::report(failure.what());
    return {true, failure.what()};
  }
}

// A child that computes does not read, so a thread of its own watches for the parent's end.
void end_with_parent() {
  std::thread([] {
    wait_for(child_socket, POLLRDHUP, Deadline::never());
    std::_Exit(0);
  }).detach();
}

void await_order() {
  const auto comes_within = [](double seconds) {
    return wait_for(child_socket, POLLIN, Deadline(seconds));
  };
  if (comes_within(moment_seconds)) return;
  if (memory::held() <= usual_memory && comes_within(idle_seconds)) return;
  memory::release();
}

class SpawnSettings {
 public:
  explicit SpawnSettings(int socket) {
    posix_spawn_file_actions_init(&files_);
    posix_spawn_file_actions_adddup2(&files_, socket, child_socket);
    posix_spawn_file_actions_addopen(&files_, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    // The ends of other children's sockets above all: a copy would hide the end of this process.
    posix_spawn_file_actions_addclosefrom_np(&files_, child_socket + 1);
    // Ctrl+C goes to the whole group; this process decides when its children end.
    sigset_t held;
    sigemptyset(&held);
    sigaddset(&held, SIGINT);
    posix_spawnattr_init(&attributes_);
    posix_spawnattr_setsigmask(&attributes_, &held);
    posix_spawnattr_setflags(&attributes_, POSIX_SPAWN_SETSIGMASK);
  }
  SpawnSettings(const SpawnSettings&) = delete;
  SpawnSettings& operator=(const SpawnSettings&) = delete;
  ~SpawnSettings() {
    posix_spawn_file_actions_destroy(&files_);
    posix_spawnattr_destroy(&attributes_);
  }

  const posix_spawn_file_actions_t* files() const { return &files_; }
  const posix_spawnattr_t* attributes() const { return &attributes_; }

 private:
  posix_spawn_file_actions_t files_;
  posix_spawnattr_t attributes_;
};

}  // namespace

std::optional<int> run_as_child(int argc, char** argv, const Jobs& jobs) {
  if (argc != 3 || std::strcmp(argv[1], child_option) != 0) return std::nullopt;
  const Job* job = jobs.find(std::string_view(argv[2]));
  if (!job) {
    console::report("no such job: " + std::string(argv[2]));
    return 2;
  }
  // Started through a link, the process would be listed under the link's name.
  prctl(PR_SET_NAME, argv[0]);
  memory::keep();
  end_with_parent();
  try {
    for (;;) {
      await_order();
      Message message;
      receive_message(child_socket, message, INFINITY);
      message = run_job(*job, message);
      send_message(child_socket, message.note, message.text, INFINITY);
    }
  } catch (const ChildStopped&) {
    return 0;
  }
}

ChildProcess::ChildProcess(const std::string& job) {
  std::array<int, 2> ends;
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()) != 0) {
    throw_system_error("socketpair");
  }
  socket_ = Descriptor(ends[0]);
  const Descriptor childs_end(ends[1]);
  const SpawnSettings settings(childs_end.get());
  const std::array<const char*, 4> arguments = {program_invocation_short_name, child_option,
                                                job.c_str(), nullptr};
  // The program as it was started, even if its file has been replaced since.
  pid_t id = 0;
  errno = posix_spawn(&id, "/proc/self/exe", settings.files(), settings.attributes(),
                      const_cast<char**>(arguments.data()), environ);
  if (errno != 0) throw_system_error("posix_spawn");
  process_ = Descriptor(pidfd_open(id, 0));
  if (process_.get() < 0) {
    const int error = errno;
    ::kill(id, SIGKILL);
    waitpid(id, nullptr, 0);
    throw std::system_error(error, std::generic_category(), "pidfd_open");
  }
}

ChildProcess::~ChildProcess() {
  kill();
  try {
    wait_for(process_.get(), POLLIN, Deadline(burial_seconds));
  } catch (const std::system_error&) {
    return;
  }
  siginfo_t end;
  waitid(P_PIDFD, static_cast<id_t>(process_.get()), &end, WEXITED | WNOHANG);
}

bool ChildProcess::alive() const { return !wait_for(process_.get(), POLLIN, Deadline(0)); }

void ChildProcess::kill() const { pidfd_send_signal(process_.get(), SIGKILL, nullptr, 0); }

bool ChildProcess::send(std::string_view text, double patience,
                        std::chrono::milliseconds job_time) {
  return send_message(socket_.get(), static_cast<std::uint64_t>(job_time.count()), text, patience);
}

std::optional<ChildProcess::Reply> ChildProcess::receive(const Deadline& deadline) {
  if (!wait_for(socket_.get(), POLLIN, deadline)) return std::nullopt;
  Message message;
  if (!receive_message(socket_.get(), message, reply_patience)) throw ChildStopped();
  return Reply{message.note != 0, std::move(message.text)};
}
