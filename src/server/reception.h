#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/connection.h"

/// A request that holds it only asks whether the server can be reached.
inline constexpr std::string_view PING = "<ping/>";

/// Why a request is not taken in.
struct RequestRefused {
  std::string reason;   ///< for the operator
  std::string message;  ///< for the client
};

/// Takes in the requests of all clients of a server. Only a few large ones arrive at a time, so
/// that clients who let them lie unfinished can't fill the memory; the next ones wait unread.
class Reception {
 public:
  double request_seconds = 120;  ///< how long a whole request may take to arrive
  double room_seconds = 10;      ///< how long a large one waits for its turn

  /// A whole request, or what the client has sent when it ended its side. Throws a RequestRefused,
  /// and what goes wrong with the connection.
  std::string receive(Connection& client);

 private:
  struct Leave {
    void operator()(Reception* reception) const;
  };
  using Room = std::unique_ptr<Reception, Leave>;

  Room room_for_large();

  std::mutex mutex_;
  std::condition_variable left_;
  int large_ = 0;  // requests that have room; guarded by the mutex
};
