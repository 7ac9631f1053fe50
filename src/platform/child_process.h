#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

#include "base/ordered_map.h"
#include "platform/descriptor.h"

/// Work that this program can do in a process of its own: a text in, a text out. What it throws
/// reaches the parent as a failed reply, and the process goes on with the next text.
using Job = std::string (*)(std::string_view);
using Jobs = OrderedMap<std::string_view, Job>;

/// To be called first in `main`. In a process that was started as a ChildProcess, it runs the job
/// for one text after another until the parent ends or drops it, and returns the exit status. In
/// any other process it returns nothing at once.
std::optional<int> run_as_child(int argc, char** argv, const Jobs& jobs);

/// The other process has ended, or has stopped in the middle of a message.
class ChildStopped : public std::runtime_error {
 public:
  ChildStopped() : std::runtime_error("the child process has stopped") {}
};

/// A fresh start of this program that runs one of its jobs. It shares nothing with this process but
/// a socket for messages and the console, and ends when this process does, however that ends. Jobs
/// may start children of their own.
class ChildProcess {
 public:
  struct Reply {
    bool failed = false;
    std::string text;  ///< the job's result, or why it failed
  };

  /// Returns without waiting until the process is ready. Throws when the system can't start one.
  explicit ChildProcess(const std::string& job);
  /// Ends the process at once, even in the middle of its work.
  ~ChildProcess();

  bool alive() const;

  /// False when the process has taken nothing more of the text for `patience` seconds; it can't be
  /// used any more then. The job finds how long it may take in `CalculationDeadline`. Throws
  /// ChildStopped.
  bool send(std::string_view text, double patience,
            std::chrono::milliseconds job_time = std::chrono::hours(24));

  /// The reply to the text sent before, or nothing when none has come in time. Throws ChildStopped.
  std::optional<Reply> receive(const Deadline& deadline);

  /// Ends the process at once. Another thread that waits for its reply gets ChildStopped.
  void kill() const;

 private:
  Descriptor socket_;
  Descriptor process_;
};
