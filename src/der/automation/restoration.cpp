#include "der/automation/restoration.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/texts.h"

namespace der::flisr {
namespace {

class Restoration {
 public:
  Restoration(Situation& situation, const Phase& phase, Course& course)
      : situation_(situation), phase_(phase), course_(course), t_(phase.start) {}

  double run() {
    isolate();
    if (phase_.normal_first) take_back();
    const TransferSearch search(situation_, phase_.operable, phase_.isolated, phase_.normal_first);
    while (const auto transfer = search.next(course_.supply)) perform(*transfer);
    return t_;
  }

 private:
  void isolate();
  void take_back();
  void perform(const Transfer& transfer);
  void open(int device, const char* reason);
  template <class Text>
  void operate(int device, bool closing, Text text);

  const Switch& device(int number) const { return *situation_.zones.devices[number].data; }
  const char* word() const { return phase_.is_remote ? "télécommandée" : "manuelle"; }

  Situation& situation_;
  const Phase& phase_;
  Course& course_;
  double t_;
};

void Restoration::isolate() {
  std::vector<int> boundary;
  for (const int k : situation_.devices) {
    const Zones::Device& ends = situation_.zones.devices[k];
    const bool divides = phase_.isolated[ends.a] != phase_.isolated[ends.b];
    if (divides && course_.supply.closed[k] && phase_.operable[k]) boundary.push_back(k);
  }
  std::stable_sort(boundary.begin(), boundary.end(),
                   [this](int a, int b) { return device(a).name < device(b).name; });
  for (const int number : boundary) {
    course_.supply.closed[number] = false;
    open(number, " (isolement)");
  }
}

// Opens the ties that the control room has closed, and joins what it has divided. It waits until
// the crew stands at its next switch, so that nobody is long without supply.
void Restoration::take_back() {
  const Configuration& normal = situation_.normal.closed;
  Supply& supply = course_.supply;
  const auto restore = [&](int number, const char* text) {
    supply.closed[number] = normal[number];
    t_ += phase_.per_remote_operation;
    course_.tell(t_ + phase_.per_operation, [&] {
      return texts::format("%s télécommandée de %s (retour au schéma normal)",
                           {text, device(number).name});
    });
  };
  for (const int number : situation_.devices) {
    if (!supply.closed[number] || normal[number]) continue;
    restore(number, "ouverture");
    situation_.cut_off(supply);
    for (std::size_t k = 0; k < situation_.cut.size(); ++k) {
      Outage& outage = course_.outages[k];
      const bool has_supply = situation_.has_supply(situation_.cut[k], supply);
      if (!has_supply && !outage.since) outage.since = t_ + phase_.per_operation;
    }
  }
  const auto is_dead = [&](int zone) {
    return !phase_.isolated[zone] && !situation_.has_supply(zone, supply);
  };
  for (const int number : situation_.devices) {
    const Zones::Device& ends = situation_.zones.devices[number];
    if (supply.closed[number] || !normal[number] || !is_dead(ends.a) || !is_dead(ends.b)) continue;
    restore(number, "fermeture");
  }
}

void Restoration::perform(const Transfer& transfer) {
  transfer.apply(course_.supply);
  for (const int number : transfer.opened) open(number, " (report partiel)");
  operate(transfer.device, true, [&] {
    const Check check = situation_.check(course_.supply.closed);
    return texts::format(
        "%s %s de %s : %d clients, %s kW réalimentés (Vmin %s pu, charge max %s %)",
        {device(transfer.device).recloses() ? "refermeture" : "fermeture", word(),
         device(transfer.device).name, numbers::truncate(transfer.customers).value_or(0),
         numbers::fixed(transfer.kw, 0), numbers::fixed(check.v_min, 3),
         numbers::fixed(check.loading, 0)});
  });
  for (std::size_t k = 0; k < situation_.cut.size(); ++k) {
    if (transfer.supplied[situation_.cut[k]]) course_.outages[k].end(t_);
  }
}

void Restoration::open(int number, const char* reason) {
  operate(number, false, [&] {
    return texts::format("ouverture %s de %s%s", {word(), device(number).name, reason});
  });
}

template <class Text>
void Restoration::operate(int number, bool closing, Text text) {
  t_ += phase_.per_operation;
  if (phase_.is_remote) course_.ops.push_back({t_, number, closing});
  course_.tell(t_, text);
}

}  // namespace

double restore(Situation& situation, const Phase& phase, Course& course) {
  return Restoration(situation, phase, course).run();
}

}  // namespace der::flisr
