#pragma once

#include <signal.h>
#include <sys/wait.h>

#include <array>
#include <cstdio>
#include <string>
#include <utility>

/// A program that runs beside this one, as a user would start it; its output can be read.
class Program {
 public:
  /// The shell carries out the preparation first.
  explicit Program(const std::string& command, const std::string& preparation = ":")
      : output_(popen((preparation + "; echo $$; exec " + command + " 2>&1").c_str(), "re")),
        id_(std::stoi(line())) {}
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;
  ~Program() {
    if (output_) end();
  }

  int id() const { return id_; }
  void signal(int number) const { kill(id_, number); }

  /// The next line of the output, or nothing when no process holds it any more.
  std::string line() {
    std::array<char, 1000> text;
    return fgets(text.data(), text.size(), output_) ? text.data() : "";
  }
  std::string rest() {
    std::string all;
    for (std::string next = line(); !next.empty(); next = line()) all += next;
    return all;
  }

  /// Waits for the end; the exit status.
  int end() { return WEXITSTATUS(pclose(std::exchange(output_, nullptr))); }

 private:
  FILE* output_;
  int id_;
};

/// The port that a server names in its first line.
inline int port_in(const std::string& banner) {
  return std::stoi(banner.substr(banner.find(" port ") + 6));
}
