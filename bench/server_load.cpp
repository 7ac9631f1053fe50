// Starts the server beside this program and sends it requests from several clients at a time. The
// way through the server should cost less than a millisecond more than the bare calculation, and
// the rate for long requests should grow with the number of calculation processes.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

#include "client.h"
#include "grids.h"
#include "platform/memory.h"
#include "program.h"
#include "server/solve.h"
#include "town.h"

namespace {

using Clock = std::chrono::steady_clock;

double milliseconds_since(Clock::time_point start) {
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

class Server {
 public:
  // The members are initialized in the order of their declaration, and this relies on it: the
  // program must run before its first line can tell the port, and that line must be read before
  // the thread takes over the rest of the output. Port 0 lets the system choose a free one.
  explicit Server(int workers)
      : program_(std::filesystem::read_symlink("/proc/self/exe")
                     .replace_filename("halvorstranden")
                     .string() +
                 " --host 127.0.0.1 --port 0 --workers " + std::to_string(workers)),
        port_(port_in(program_.line())),
        reader_([this] { program_.rest(); }) {}
  // The signal comes first, since the reader goes on for as long as the server writes. The thread
  // must be joined before its member is destroyed, or the program would terminate.
  ~Server() {
    program_.signal(SIGTERM);
    reader_.join();
  }

  int port() const { return port_; }

  // Resident memory of the server's own process, without that of its child processes. The word
  // after the label is in kB, so 51200 gives 50; without such an entry the result is 0.
  double megabytes() const {
    std::ifstream status("/proc/" + std::to_string(program_.id()) + "/status");
    for (std::string word; status >> word;) {
      if (word == "VmRSS:") return status >> word, std::stod(word) / 1024;
    }
    return 0;
  }

 private:
  Program program_;
  int port_;
  std::thread reader_;
};

struct Load {
  double rate;     // answers per second
  double slowest;  // ms
};

// The clients share one countdown, and whoever is free takes the next request, so a slow answer
// holds up only its own client. Each thread writes to its own place in a vector that no longer
// grows, which needs no lock.
Load measure(const Server& server, int clients, int requests, const std::string& request) {
  std::atomic<int> left = requests;
  std::vector<double> slowest(clients);
  std::vector<std::thread> threads;
  const Clock::time_point start = Clock::now();
  for (double& mine : slowest) {
    threads.emplace_back([&] {
      // The old value is tested and lowered in one step. So exactly the given number of requests
      // is sent, though the count ends below zero.
      while (left-- > 0) {
        const Clock::time_point sent = Clock::now();
        // Any other answer ends the whole program, since a quick refusal would otherwise raise the
        // rate.
        if (!ask(server.port(), request).starts_with("<status>ok")) std::abort();
        mine = std::max(mine, milliseconds_since(sent));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  return {requests / milliseconds_since(start) * 1000, *std::ranges::max_element(slowest)};
}

double bare(int requests, const std::string& request) {
  const Clock::time_point start = Clock::now();
  for (int k = 0; k < requests; ++k) solve(request);
  return milliseconds_since(start) / requests;
}

void small_requests() {
  const std::string request = ladder(10);
  // The result is dropped: this run and the 200 requests to the server below only warm up what is
  // measured next.
  bare(100, request);
  std::printf("small request, bare calculation: %.3f ms\n", bare(1000, request));
  const Server server(8);
  measure(server, 8, 200, request);
  for (const int clients : {1, 8, 64}) {
    const Load load = measure(server, clients, 5000, request);
    // The time for each answer is the inverse of the rate and not what a client waits. At 4000
    // answers/s it is 0.25 ms, while each of 8 clients waits about 2 ms.
    std::printf("%2d clients: %6.0f answers/s, %.3f ms each, slowest %.1f ms\n", clients, load.rate,
                1000 / load.rate, load.slowest);
  }
}

void long_requests() {
  const std::string request = mesh(20000);
  std::printf("\nlong request, bare calculation: %.0f ms\n", bare(3, request));
  double alone = 0;
  for (const int workers : {1, 2, 4, 8}) {
    const Server server(workers);
    // There are as many clients as processes, and requests in proportion, so with perfect scaling
    // each round would take equally long.
    measure(server, workers, 2 * workers, request);
    const double rate = measure(server, workers, 10 * workers, request).rate;
    // The rate of one process is the divisor for all rounds, so the list has to begin with 1.
    if (workers == 1) alone = rate;
    std::printf("%d processes: %5.1f answers/s, %.1f times one\n", workers, rate, rate / alone);
  }
}

// What a lone user waits who thinks between two requests, and what many at a time leave behind.
void towns() {
  const Server server(8);
  std::printf("\n");
  for (const int substations : {1, 10}) {
    const std::string request = town("loadFlow", substations);
    const double calculation = bare(5, request);
    double waited = 0;
    for (int k = 0; k < 5; ++k) {
      std::this_thread::sleep_for(std::chrono::seconds(2));
      // With a single request the slowest answer is the only one, and a fifth of each of the five
      // adds up to the mean.
      waited += measure(server, 1, 1, request).slowest / 5;
    }
    std::printf("load flow of %2d towns: bare calculation %.0f ms, from time to time %.0f ms\n",
                substations, calculation, waited);
  }
  const double before = server.megabytes();
  measure(server, 60, 180, town("loadFlow", 10));
  std::printf("server's memory: %.0f MB, after 60 clients at a time %.0f MB\n", before,
              server.megabytes());
}

// Half of the clients send all but the end of a request, and wait until the others are served.
void crowd() {
  const Server server(8);
  const std::string request = ladder(10);
  measure(server, 8, 200, request);
  std::printf("\nserver's memory: %.0f MB", server.megabytes());
  std::vector<Client> slow;
  for (int k = 0; k < 250; ++k) {
    slow.emplace_back(server.port());
    // Blanks ahead of the request keep 400 kB waiting on each connection, 100 MB in all, until the
    // request itself follows.
    slow.back().send(std::string(400'000, ' '));
  }
  const Load load = measure(server, 250, 2500, request);
  std::printf(", with 500 clients %.0f MB", server.megabytes());
  int answered = 0;
  // All requests are sent before the first answer is read, so that the server has them at the same
  // time.
  for (Client& client : slow) client.send(request);
  for (Client& client : slow) answered += client.receive().starts_with("<status>ok");
  slow.clear();
  std::this_thread::sleep_for(std::chrono::seconds(1));
  std::printf(
      ", afterwards %.0f MB\n%d of 250 slow clients answered; the slowest of the others %.0f ms\n",
      server.megabytes(), answered, load.slowest);
}

}  // namespace

int main() {
  memory::keep();
  small_requests();
  long_requests();
  towns();
  crowd();
}
