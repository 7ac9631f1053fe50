#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>

#include "platform/listener.h"
#include "platform/tls.h"
#include "server/exchange.h"

/// The TCP server: one thread for each connection, in which the whole exchange takes place.
class QuendrixServer {
 public:
  /// Listens from now on; clients are served once `serve` runs.
  QuendrixServer(const std::string& host, int port) : listener_(host, port) {}
  /// Waits as `finish` does, without limit.
  ~QuendrixServer();

  std::optional<TlsContext> tls;  ///< none for plain TCP
  Service service;

  int port() const { return listener_.port(); }

  /// Serves clients until `stop` is called.
  void serve();
  /// For use by any thread.
  void stop() { listener_.stop(); }

  /// Waits until `serve` and every connection have ended; false when the time is up.
  bool finish(double seconds);

 private:
  void start(Listener::Client client);
  void converse(Listener::Client client) noexcept;
  void begin();
  void end();

  Listener listener_;
  std::mutex mutex_;
  std::condition_variable ended_;
  int running_ = 0;  // connections, and `serve`; guarded by the mutex
};
