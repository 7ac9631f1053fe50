#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

/// What the program is asked to do. A text that was not given is empty.
struct Options {
  /// The help or the version, when one was asked for: nothing else counts then.
  std::string answer;

  std::string host;
  int port = 8500;
  std::string file;
  bool demo = false;
  std::string tls_cert, tls_key;
  std::string keys;
  std::string new_key, expires, revoke, reactivate;
  bool list_keys = false;
  std::optional<int> workers;
  double max_calc_seconds = 40;
  double max_wait_seconds = 15;

  bool manages_keys() const {
    return !new_key.empty() || !revoke.empty() || !reactivate.empty() || list_keys;
  }
};

/// The command line makes no sense; the text says why.
class UsageError : public std::runtime_error {
  using std::runtime_error::runtime_error;
};

namespace command_line {

/// Reads the arguments, the program's name not among them. Throws a UsageError.
Options parse(const std::vector<std::string>& arguments);

/// The first lines of the help: how the program is called.
std::string usage();

}  // namespace command_line
