#include "der/automation/transfer.h"

#include <algorithm>

namespace der::flisr {
namespace {

bool overlap(const ZoneSet& a, const ZoneSet& b) {
  for (std::size_t zone = 0; zone < a.size(); ++zone) {
    if (a[zone] && b[zone]) return true;
  }
  return false;
}

ZoneSet join(ZoneSet set, const ZoneSet& other) {
  for (std::size_t zone = 0; zone < set.size(); ++zone) set[zone] = set[zone] || other[zone];
  return set;
}

Configuration after(Configuration closed, const Transfer& transfer) {
  for (const int device : transfer.opened) closed[device] = false;
  closed[transfer.device] = true;
  return closed;
}

const Transfer* best_of(const std::vector<Transfer>& transfers) {
  const Transfer* best = nullptr;
  for (const Transfer& transfer : transfers) {
    if (transfer.has_gain() && (!best || transfer.gain() > best->gain())) best = &transfer;
  }
  return best;
}

}  // namespace

std::optional<Transfer> TransferSearch::next(const Configuration& closed) const {
  const State now = state(closed);
  const std::vector<Transfer> steps = all(now);
  if (const Transfer* best = best_of(steps)) return *best;
  return passage(now, steps);
}

TransferSearch::State TransferSearch::state(const Configuration& closed) const {
  return {closed, zones_.energized(closed),
          &situation_.checks.check_config(closed, situation_.generating)};
}

std::vector<Transfer> TransferSearch::all(const State& state) const {
  std::vector<Transfer> found;
  for (std::size_t device = 0; device < operable_.size(); ++device) {
    if (state.closed[device] || !operable_[device]) continue;
    if (auto transfer = over(static_cast<int>(device), state)) {
      found.push_back(std::move(*transfer));
    }
  }
  return found;
}

std::optional<Transfer> TransferSearch::over(int device, const State& state) const {
  const auto& [data, a, b] = zones_.devices[device];
  if (state.energized[a] == state.energized[b]) return std::nullopt;
  const int dead = state.energized[a] ? b : a;
  const ZoneSet whole = zones_.reach(dead, state.closed);
  if (overlap(whole, isolated_)) return std::nullopt;
  if (auto transfer = attempt(device, whole, state)) return transfer;
  return partial(device, dead, state);
}

// Starts with what can't be divided behind the switch, and adds what is next to it as long as the
// feeder can carry it.
std::optional<Transfer> TransferSearch::partial(int device, int dead, const State& state) const {
  const auto block = [&](int zone) {
    return zones_.spread(zones_.only(zone),
                         [&](int joint) { return state.closed[joint] && !operable_[joint]; });
  };
  auto widest = attempt(device, block(dead), state);
  for (bool grown = widest.has_value(); grown;) {
    grown = false;
    for (std::size_t joint = 0; joint < operable_.size(); ++joint) {
      const auto& [data, a, b] = zones_.devices[joint];
      if (!state.closed[joint] || widest->supplied[a] == widest->supplied[b]) continue;
      const ZoneSet next = block(widest->supplied[a] ? b : a);
      if (auto wider = attempt(device, join(widest->supplied, next), state)) {
        widest = std::move(wider);
        grown = true;
      }
    }
  }
  return widest;
}

// Closes the switch after cutting the dead part off around `supplied`.
std::optional<Transfer> TransferSearch::attempt(int device, const ZoneSet& supplied,
                                                const State& state) const {
  Transfer transfer{.device = device, .supplied = supplied};
  for (std::size_t joint = 0; joint < operable_.size(); ++joint) {
    const auto& [data, a, b] = zones_.devices[joint];
    if (state.closed[joint] && supplied[a] != supplied[b]) {
      transfer.opened.push_back(static_cast<int>(joint));
    }
  }
  transfer.check =
      &situation_.checks.check_config(after(state.closed, transfer), situation_.generating);
  if (!is_acceptable(*transfer.check, *state.check)) return std::nullopt;
  for (int zone = 0; zone < zones_.count(); ++zone) {
    if (!supplied[zone] || !situation_.cut[zone]) continue;
    transfer.customers += zones_.customers[zone];
    transfer.kw += zones_.p_kw[zone];
  }
  return transfer;
}

// A limit may stay exceeded as far as it was in normal operation, or is without the transfer.
bool TransferSearch::is_acceptable(const Check& check, const Check& before) const {
  constexpr double same = 1e-6;  // pu, above what separates two load flows of one state
  return check.msg.empty() &&
         std::all_of(check.excess.begin(), check.excess.end(), [&](const Check::Excess& excess) {
           return excess.by <= same + std::max(situation_.normal.excess_at(excess.limit),
                                               before.excess_at(excess.limit));
         });
}

std::optional<Transfer> TransferSearch::passage(const State& state,
                                                const std::vector<Transfer>& steps) const {
  struct Way {
    const Transfer* first;
    Configuration closed;  // at its end
  };
  std::vector<Way> ways;
  ZoneSet seen = zones_.none();
  const auto add = [&](const Transfer* first, const Configuration& closed, const Transfer& last) {
    if (overlap(seen, last.supplied)) return;
    seen = join(seen, last.supplied);
    ways.push_back({first, after(closed, last)});
  };
  for (const Transfer& step : steps) add(&step, state.closed, step);
  for (std::size_t k = 0; k < ways.size(); ++k) {
    const Way way = ways[k];
    const std::vector<Transfer> further = all(this->state(way.closed));
    if (best_of(further)) return *way.first;
    for (const Transfer& next : further) add(way.first, way.closed, next);
  }
  return std::nullopt;
}

}  // namespace der::flisr
