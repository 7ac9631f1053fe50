#include "server/quendrix_server.h"

#include <system_error>
#include <thread>

#include "platform/console.h"
#include "platform/memory.h"

namespace {

// What a server without clients keeps for the next ones, bytes.
constexpr std::size_t usual_memory = 64 << 20;

}  // namespace

QuendrixServer::~QuendrixServer() {
  std::unique_lock lock(mutex_);
  ended_.wait(lock, [&] { return running_ == 0; });
}

void QuendrixServer::serve() {
  begin();
  while (auto client = listener_.accept()) start(std::move(*client));
  end();
}

void QuendrixServer::start(Listener::Client client) {
  begin();
  try {
    std::thread(&QuendrixServer::converse, this, std::move(client)).detach();
  } catch (const std::system_error& failure) {
    console::report(std::string("connexion refusée : ") + failure.what());
    end();
  }
}

void QuendrixServer::converse(Listener::Client client) noexcept {
  const std::string who = client.name;
  try {
    const std::unique_ptr<Connection> connection =
        tls ? tls->wrap(std::move(client.socket), who)
            : std::make_unique<Connection>(std::move(client.socket), who);
    handle(*connection, service);
  } catch (const std::exception& failure) {
    console::report(who + " : " + failure.what());
  }
  end();
}

void QuendrixServer::begin() {
  const std::scoped_lock lock(mutex_);
  ++running_;
}

void QuendrixServer::end() {
  std::unique_lock lock(mutex_);
  const bool is_quiet = --running_ == 1;  // `serve` alone goes on
  ended_.notify_all();
  lock.unlock();
  // Whoever has waited for this end may have destroyed the server by now.
  if (is_quiet && memory::held() > usual_memory) memory::release();
}

bool QuendrixServer::finish(double seconds) {
  std::unique_lock lock(mutex_);
  return ended_.wait_until(lock, Deadline(seconds).moment(), [&] { return running_ == 0; });
}
