#include "server/quendrix_server.h"

#include <chrono>
#include <system_error>
#include <thread>

#include "platform/console.h"
#include "platform/memory.h"

namespace {

// What a server without clients keeps for the next ones, bytes.
constexpr std::size_t usual_memory = 64 << 20;
// Between two looks for a client who has fallen silent, while others can't be served.
constexpr std::chrono::milliseconds turn(100);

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
  // The thread takes the client over once it runs.
  auto waiting = std::make_shared<Listener::Client>(std::move(client));
  for (bool is_told = false;; is_told = true) {
    try {
      require_place();
      std::thread([this, waiting] { converse(std::move(*waiting)); }).detach();
      return;
    } catch (const std::system_error& failure) {
      if (!is_told) console::report(std::string("connexion en attente : ") + failure.what());
      make_room();
    }
  }
}

void QuendrixServer::require_place() {
  const std::scoped_lock lock(mutex_);
  const int clients = running_ - 1;  // `serve` runs too
  if (clients > most_clients) {
    throw std::system_error(std::make_error_code(std::errc::too_many_files_open));
  }
}

// There is room when some client has been served, or turns out to keep silent. One in a hundred
// goes at a time, since thousands may be waiting.
void QuendrixServer::make_room() {
  std::unique_lock lock(mutex_);
  for (int k = 0; k <= running_ / 100; ++k) service.reception.end_silent();
  ended_.wait_for(lock, turn);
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
