#include "der/automation/restoration.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/texts.h"

namespace der::flisr {
namespace {

class Restoration {
 public:
  Restoration(const Situation& situation, const Phase& phase, Course& course)
      : situation_(situation), phase_(phase), course_(course), t_(phase.start) {}

  double run() {
    isolate();
    const TransferSearch search(situation_, phase_.operable, phase_.isolated);
    while (const auto transfer = search.next(course_.closed)) perform(*transfer);
    return t_;
  }

 private:
  void isolate();
  void perform(const Transfer& transfer);
  void open(int device, const char* reason);
  void operate(int device, bool closing, const std::string& word, const std::string& remark);

  const Switch& device(int number) const { return *situation_.zones.devices[number].data; }

  const Situation& situation_;
  const Phase& phase_;
  Course& course_;
  double t_;
};

void Restoration::isolate() {
  std::vector<int> boundary;
  for (std::size_t k = 0; k < phase_.operable.size(); ++k) {
    const auto& [data, a, b] = situation_.zones.devices[k];
    const bool divides = phase_.isolated[a] != phase_.isolated[b];
    if (divides && course_.closed[k] && phase_.operable[k]) boundary.push_back(static_cast<int>(k));
  }
  std::stable_sort(boundary.begin(), boundary.end(),
                   [this](int a, int b) { return device(a).name < device(b).name; });
  for (const int number : boundary) open(number, " (isolement)");
}

void Restoration::perform(const Transfer& transfer) {
  for (const int number : transfer.opened) open(number, " (report partiel)");
  operate(transfer.device, true,
          device(transfer.device).is_protective() ? "refermeture" : "fermeture",
          texts::format(" : %d clients, %s kW réalimentés (Vmin %s pu, charge max %s %)",
                        {numbers::truncate(transfer.customers).value_or(0),
                         numbers::fixed(transfer.kw, 0), numbers::fixed(transfer.check->v_min, 3),
                         numbers::fixed(transfer.check->loading, 0)}));
  for (std::size_t zone = 0; zone < transfer.supplied.size(); ++zone) {
    auto& supplied_at = course_.supplied_at[zone];
    if (transfer.supplied[zone] && !supplied_at) supplied_at = t_;
  }
}

void Restoration::open(int number, const char* reason) {
  operate(number, false, "ouverture", reason);
}

void Restoration::operate(int number, bool closing, const std::string& word,
                          const std::string& remark) {
  course_.closed[number] = closing;
  t_ += phase_.per_operation;
  course_.log.push_back({t_, word + " " + phase_.word + " de " + device(number).name + remark});
  course_.ops.push_back({t_, number, closing});
}

}  // namespace

double restore(const Situation& situation, const Phase& phase, Course& course) {
  return Restoration(situation, phase, course).run();
}

}  // namespace der::flisr
