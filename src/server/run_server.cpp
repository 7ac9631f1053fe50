#include "server/run_server.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <thread>

#include "base/numbers.h"
#include "base/texts.h"
#include "platform/console.h"
#include "platform/memory.h"
#include "platform/secrets.h"
#include "platform/signals.h"
#include "server/quendrix_server.h"
#include "server/solve.h"
#include "server/version.h"
#include "server/workers.h"

namespace {

// How long answers that are under way may take once the server has been stopped.
constexpr double farewell_seconds = 2;

std::string banner(const Options& options, int port, int workers) {
  const std::string calculation =
      workers > 0 ? texts::format("%d processus de calcul, %s s max par calcul",
                                  {workers, numbers::significant(options.max_calc_seconds, 6)})
                  : "calcul dans les threads";
  return texts::format(
      "Serveur Quendrix %s en attente sur le port %d (%s, %s, %s) ...",
      {VERSION, port, options.tls_cert.empty() ? "sans chiffrement" : "TLS",
       options.keys.empty() ? "accès libre" : "clés d'accès : " + options.keys, calculation});
}

}  // namespace

int run_server(const Options& options) {
  const int cores = std::max(1, static_cast<int>(std::thread::hardware_concurrency()));
  const int workers = options.workers.value_or(cores);

  QuendrixServer server(options.host, options.port);
  allow_most_descriptors();
  if (!options.tls_cert.empty()) {
    server.tls.emplace(options.tls_cert,
                       options.tls_key.empty() ? options.tls_cert : options.tls_key);
  }
  if (!options.keys.empty()) {
    server.service.access_keys = std::make_unique<AccessKeys>(options.keys);
  }
  // Before any process is started that would inherit it.
  server.service.session_token = secrets::take_from_environment("QNDX_SESSION_TOKEN");
  // Until here a stop simply ends the program, even while it asks for the private key's password.
  signals::hold_stops();
  std::unique_ptr<WorkerPool> pool;
  if (workers > 0) {
    memory::keep_little();
    pool = std::make_unique<WorkerPool>(WorkerPool::Settings{.size = workers,
                                                             .max_calc = options.max_calc_seconds,
                                                             .max_wait = options.max_wait_seconds});
    server.service.calculate = [&](std::string_view text) { return pool->run(text); };
  } else {
    server.service.calculate = [](std::string_view text) { return solve(text).answer; };
  }
  console::print(banner(options, server.port(), workers));

  int status = EXIT_SUCCESS;
  std::thread watch([&] {
    status = signals::wait_for_stop();
    server.stop();
    if (pool) pool->close();
    // A calculation in a thread can't be stopped, and a client may be silent: they end with us.
    if (!server.finish(farewell_seconds)) std::_Exit(status);
  });
  server.serve();
  watch.join();
  return status;
}
