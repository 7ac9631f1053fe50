#include "server/workers.h"

#include <algorithm>
#include <exception>

#include "base/numbers.h"
#include "base/texts.h"
#include "platform/console.h"

namespace {

constexpr const char* unavailable = "processus de calcul indisponible : réessayez";

// How long a process may pause while it takes its text, s. Together with the usual limits for
// waiting and calculating it stays below the 60 s after which clients give up.
constexpr double handover_patience = 4;

}  // namespace

WorkerPool::WorkerPool(Settings settings) : settings_(std::move(settings)) {
  for (int k = 0; k < std::max(settings_.size, 1); ++k) {
    idle_.push_back(std::make_unique<ChildProcess>(settings_.job));
  }
}

std::string WorkerPool::run(std::string_view text) {
  const auto start = Deadline::Clock::now();
  Worker worker = take();
  ChildProcess::Reply reply;
  std::exception_ptr failure;
  try {
    reply = ask(*worker, text);
  } catch (...) {
    failure = std::current_exception();
  }
  {
    const std::scoped_lock lock(mutex_);
    computing_.erase(worker.get());
  }
  if (failure) {
    worker.reset();
    worker = started();
    count("remplacés");
  }
  put_back(std::move(worker));
  {
    const std::scoped_lock lock(mutex_);
    last_duration_ = std::chrono::duration<double>(Deadline::Clock::now() - start).count();
  }
  if (failure) std::rethrow_exception(failure);
  if (reply.failed) throw CalcError("erreur serveur : " + reply.text);
  count("calculs");
  return std::move(reply.text);
}

WorkerPool::Worker WorkerPool::take() {
  Turn turn;
  std::unique_lock lock(mutex_);
  waiting_.push_back(&turn);
  call_next();
  const bool is_called = turn.come.wait_until(lock, Deadline(settings_.max_wait).moment(),
                                              [&] { return closed_ || turn.worker; });
  std::erase(waiting_, &turn);
  if (!is_called) {
    ++stats_["occupé"];
    throw CalcError(
        texts::format("serveur occupé (%d calculs en cours) : réessayez dans un instant",
                      {std::max(settings_.size, 1)}));
  }
  if (closed_) throw CalcError(unavailable);
  Worker worker = std::move(*turn.worker);
  if (!worker) worker = started();
  if (!worker) {
    lock.unlock();
    put_back(nullptr);
    throw CalcError(unavailable);
  }
  computing_.insert(worker.get());
  return worker;
}

ChildProcess::Reply WorkerPool::ask(ChildProcess& worker, std::string_view text) {
  if (!worker.alive()) throw CalcError(unavailable);
  try {
    const std::chrono::milliseconds time(Deadline(settings_.max_calc).milliseconds());
    if (!worker.send(text, handover_patience, time)) throw CalcError(unavailable);
    if (auto reply = worker.receive(Deadline(settings_.max_calc))) return std::move(*reply);
  } catch (const ChildStopped&) {
    throw CalcError("le processus de calcul s'est arrêté (mémoire insuffisante ?) : réessayez");
  }
  count("durée dépassée");
  throw CalcError(texts::format(
      "durée maximale de calcul dépassée (%d s) : réduisez la taille de l'étude (durée "
      "simulée, nombre de pas, profils)",
      {numbers::truncate(settings_.max_calc).value_or(0)}));
}

// None when the system refuses; the next request that gets this place tries again.
WorkerPool::Worker WorkerPool::started() const {
  try {
    return std::make_unique<ChildProcess>(settings_.job);
  } catch (const std::exception& failure) {
    console::report(std::string("processus de calcul : ") + failure.what());
    return nullptr;
  }
}

void WorkerPool::put_back(Worker worker) {
  const std::scoped_lock lock(mutex_);
  if (closed_) return;
  idle_.push_back(std::move(worker));
  call_next();
}

void WorkerPool::call_next() {
  if (waiting_.empty() || idle_.empty()) return;
  Turn& next = *waiting_.front();
  waiting_.pop_front();
  next.worker = std::move(idle_.front());
  idle_.pop_front();
  next.come.notify_one();
}

void WorkerPool::close() {
  std::deque<Worker> ending;
  const std::scoped_lock lock(mutex_);
  closed_ = true;
  for (const ChildProcess* worker : computing_) worker->kill();
  ending.swap(idle_);
  for (Turn* turn : waiting_) turn->come.notify_one();
}

void WorkerPool::count(const std::string& event) {
  const std::scoped_lock lock(mutex_);
  ++stats_[event];
}

int WorkerPool::busy() const {
  const std::scoped_lock lock(mutex_);
  return static_cast<int>(computing_.size());
}

int WorkerPool::waiting() const {
  const std::scoped_lock lock(mutex_);
  return static_cast<int>(waiting_.size());
}

OrderedMap<std::string, int> WorkerPool::stats() const {
  const std::scoped_lock lock(mutex_);
  return stats_;
}

std::optional<double> WorkerPool::last_duration() const {
  const std::scoped_lock lock(mutex_);
  return last_duration_;
}
