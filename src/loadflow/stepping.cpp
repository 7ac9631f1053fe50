#include "loadflow/stepping.h"

#include <set>

#include "circuit/equipment.h"

SteppedRegulator::Move SteppedRegulator::move() const {
  if (!automatic) return {};
  const bool low = v < lo();
  const bool high = v > hi();
  if (!low && !high) return {};
  const double gap = low ? lo() - v : v - hi();
  const int step = low ? effect : -effect;
  const std::int64_t next = std::int64_t{pos} + step;
  return {pmin <= next && next <= pmax ? step : 0, gap};
}

bool SteppedRegulator::is_stuck() const {
  constexpr double tolerance = 1e-9;
  const Move wanted = move();
  return wanted.step == 0 && wanted.gap > tolerance;
}

bool asks_to_regulate(const Dipole& dipole, std::string_view key) {
  const std::string mode = equipment::trimmed_word(dipole, key);
  return mode == "voltage" || mode == "auto" || mode == "v";
}

Stepping regulate(const std::vector<SteppedRegulator*>& regulators, std::int64_t max_moves,
                  const std::function<bool()>& run) {
  const auto positions = [&regulators] {
    std::vector<int> all;
    for (const SteppedRegulator* regulator : regulators) all.push_back(regulator->pos);
    return all;
  };
  Stepping result;
  std::set<std::vector<int>> computed;
  while (run()) {
    computed.insert(positions());
    SteppedRegulator* farthest = nullptr;
    SteppedRegulator::Move best;
    for (SteppedRegulator* regulator : regulators) {
      const SteppedRegulator::Move move = regulator->move();
      if (move.step == 0 || !(move.gap > best.gap)) continue;
      farthest = regulator;
      best = move;
    }
    if (!farthest) break;
    farthest->pos += best.step;
    if (computed.contains(positions()) || result.moves >= max_moves) {
      farthest->pos -= best.step;
      result.pumping = true;
      break;
    }
    ++result.moves;
  }
  return result;
}
