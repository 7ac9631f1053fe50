#pragma once

#include <optional>
#include <string>

#include "platform/descriptor.h"

/// A TCP port on which clients are awaited.
class Listener {
 public:
  struct Client {
    Descriptor socket;  ///< does not block
    std::string name;   ///< host:port
  };

  /// Binds the port and starts to listen, on all IPv4 addresses when `host` is empty. Port 0 takes
  /// any free one.
  Listener(const std::string& host, int port);

  int port() const;

  /// The next client, or nothing once `stop` was called. Outlasts failures of the system, which may
  /// lack descriptors or memory for a while.
  std::optional<Client> accept() const;

  /// Takes no more clients; for use by any thread.
  void stop() const;

 private:
  Descriptor socket_;
};
