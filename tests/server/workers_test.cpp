#include "server/workers.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <thread>
#include <vector>

namespace {

const char* const stopped =
    "le processus de calcul s'est arrêté (mémoire insuffisante ?) : réessayez";
const char* const unavailable = "processus de calcul indisponible : réessayez";

// The answer, or the message of a CalcError.
std::string result(WorkerPool& pool, const std::string& order) {
  try {
    return pool.run(order);
  } catch (const CalcError& error) {
    return error.what();
  }
}

// Ends the process whose id it is, and waits until it is seen to have ended.
void end_process(const std::string& id) {
  const Descriptor process(static_cast<int>(syscall(SYS_pidfd_open, std::stoi(id), 0)));
  kill(std::stoi(id), SIGKILL);
  EXPECT_TRUE(wait_for(process.get(), POLLIN, Deadline(60)));
}

void wait_until_busy(const WorkerPool& pool, int count) {
  while (pool.busy() < count) std::this_thread::yield();
}

void wait_until_waiting(const WorkerPool& pool, int count) {
  while (pool.waiting() < count) std::this_thread::yield();
}

TEST(WorkerPool, AFailedCalculationKeepsItsProcess) {
  WorkerPool pool({.size = 0, .job = "obey"});
  const std::string id = result(pool, "pid");
  EXPECT_EQ(result(pool, "fail no such bus"), "erreur serveur : no such bus");
  EXPECT_EQ(result(pool, "pid"), id);
  EXPECT_EQ(pool.stats().at("calculs"), 2);
  EXPECT_EQ(pool.stats().at("remplacés"), 0);
}

TEST(WorkerPool, LostProcessesAreReplaced) {
  WorkerPool pool({.size = 1, .job = "obey"});
  EXPECT_EQ(result(pool, "die"), stopped);
  end_process(result(pool, "pid"));
  EXPECT_EQ(result(pool, "say a"), unavailable);
  EXPECT_EQ(result(pool, "say a"), "a");
  EXPECT_EQ(pool.stats().at("remplacés"), 2);
}

TEST(WorkerPool, ProcessesTakeTurns) {
  WorkerPool pool({.size = 2, .job = "obey"});
  const std::string first = result(pool, "pid"), second = result(pool, "pid");
  EXPECT_NE(first, second);
  EXPECT_EQ(result(pool, "pid"), first);
  EXPECT_EQ(result(pool, "pid"), second);
}

TEST(WorkerPool, RequestsAreServedInTheOrderOfTheirArrival) {
  WorkerPool pool({.size = 1, .max_wait = 60, .job = "obey"});
  const std::string id = result(pool, "pid");
  // Its client comes again at once, when the others have long been waiting.
  std::thread first([&] {
    EXPECT_EQ(result(pool, "hang"), stopped);
    EXPECT_EQ(result(pool, "count"), "6");
  });
  wait_until_busy(pool, 1);
  std::vector<std::thread> others;
  for (int k = 1; k <= 5; ++k) {
    others.emplace_back([&, k] { EXPECT_EQ(result(pool, "count"), std::to_string(k)); });
    wait_until_waiting(pool, k);
  }
  end_process(id);
  first.join();
  for (std::thread& other : others) other.join();
}

TEST(WorkerPool, ACalculationThatTakesTooLongIsStopped) {
  WorkerPool pool({.size = 1, .max_calc = 1.9, .job = "obey"});
  EXPECT_EQ(result(pool, "hang"),
            "durée maximale de calcul dépassée (1 s) : réduisez la taille de l'étude (durée "
            "simulée, nombre de pas, profils)");
  EXPECT_EQ(pool.stats().at("durée dépassée"), 1);
  EXPECT_EQ(pool.stats().at("remplacés"), 1);
}

TEST(WorkerPool, ABusyPoolRefusesAndAClosedOneEndsItsCalculations) {
  WorkerPool pool({.size = 2, .max_wait = 0.05, .job = "obey"});
  std::vector<std::thread> clients;
  for (int k = 0; k < 2; ++k) {
    clients.emplace_back([&] { EXPECT_EQ(result(pool, "hang"), stopped); });
  }
  wait_until_busy(pool, 2);
  EXPECT_EQ(result(pool, "say a"),
            "serveur occupé (2 calculs en cours) : réessayez dans un instant");
  EXPECT_EQ(pool.stats().at("occupé"), 1);
  EXPECT_FALSE(pool.last_duration());
  pool.close();
  for (std::thread& client : clients) client.join();
  EXPECT_EQ(result(pool, "say a"), unavailable);
}

TEST(WorkerPool, ARefusedRequestTakesNoTurn) {
  WorkerPool pool({.size = 1, .max_wait = 0.05, .job = "obey"});
  const std::string id = result(pool, "pid");
  std::thread first([&] { EXPECT_EQ(result(pool, "hang"), stopped); });
  wait_until_busy(pool, 1);
  EXPECT_NE(result(pool, "say a"), "a");
  end_process(id);
  first.join();
  EXPECT_EQ(result(pool, "say a"), "a");
}

TEST(WorkerPool, ClosingTurnsWaitingRequestsAway) {
  WorkerPool pool({.size = 1, .max_wait = 60, .job = "obey"});
  std::thread first([&] { EXPECT_EQ(result(pool, "hang"), stopped); });
  wait_until_busy(pool, 1);
  std::thread second([&] { EXPECT_EQ(result(pool, "say a"), unavailable); });
  wait_until_waiting(pool, 1);
  pool.close();
  first.join();
  second.join();
}

TEST(WorkerPool, KilledProcessesAreReplacedWhileOthersAreServed) {
  constexpr int size = 4;
  WorkerPool pool({.size = size, .job = "obey"});
  std::atomic<int> answered = 0;
  std::vector<std::thread> clients;
  for (int k = 0; k < 2 * size; ++k) {
    clients.emplace_back([&, k] {
      const std::string name = std::to_string(k);
      for (int n = 0; n < 50; ++n) {
        const std::string answer = result(pool, "say " + name);
        EXPECT_TRUE(answer == name || answer == stopped || answer == unavailable) << answer;
        answered += answer == name;
      }
    });
  }
  for (int k = 0; k < 10; ++k) {
    const std::string id = result(pool, "pid");
    if (id != stopped && id != unavailable) kill(std::stoi(id), SIGKILL);
  }
  for (std::thread& client : clients) client.join();
  EXPECT_GE(answered, 2 * size * 50 - 20);
  // One round may still meet killed processes; then all are there again.
  std::atomic<bool> all_there = false;
  clients.clear();
  for (int k = 0; k < size; ++k) {
    clients.emplace_back([&] {
      while (!all_there) result(pool, "hang");
    });
  }
  wait_until_busy(pool, size);
  all_there = true;
  pool.close();
  for (std::thread& client : clients) client.join();
}

}  // namespace
