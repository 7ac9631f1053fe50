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
    const TransferSearch search(situation_, phase_.operable, phase_.isolated);
    while (const auto transfer = search.next(course_.supply)) perform(*transfer);
    return t_;
  }

 private:
  void isolate();
  void perform(const Transfer& transfer);
  void open(int device, const char* reason);
  template <class Text>
  void operate(int device, bool closing, Text text);

  const Switch& device(int number) const { return *situation_.zones.devices[number].data; }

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

void Restoration::perform(const Transfer& transfer) {
  transfer.apply(course_.supply);
  for (const int number : transfer.opened) open(number, " (report partiel)");
  operate(transfer.device, true, [&] {
    const Check check = situation_.check(course_.supply.closed);
    return texts::format(
        "%s %s de %s : %d clients, %s kW réalimentés (Vmin %s pu, charge max %s %)",
        {device(transfer.device).is_protective() ? "refermeture" : "fermeture", phase_.word,
         device(transfer.device).name, numbers::truncate(transfer.customers).value_or(0),
         numbers::fixed(transfer.kw, 0), numbers::fixed(check.v_min, 3),
         numbers::fixed(check.loading, 0)});
  });
  for (std::size_t k = 0; k < situation_.cut.size(); ++k) {
    auto& supplied_at = course_.supplied_at[k];
    if (transfer.supplied[situation_.cut[k]] && !supplied_at) supplied_at = t_;
  }
}

void Restoration::open(int number, const char* reason) {
  operate(number, false, [&] {
    return texts::format("ouverture %s de %s%s", {phase_.word, device(number).name, reason});
  });
}

template <class Text>
void Restoration::operate(int number, bool closing, Text text) {
  t_ += phase_.per_operation;
  course_.ops.push_back({t_, number, closing});
  course_.tell(t_, text);
}

}  // namespace

double restore(Situation& situation, const Phase& phase, Course& course) {
  return Restoration(situation, phase, course).run();
}

}  // namespace der::flisr
