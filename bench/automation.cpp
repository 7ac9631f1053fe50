// A year of faults in one town and in ten, and a day of volt/var control on a feeder. Load flows
// are most of the work: `load_flows` should stay below five for each section that fails, and
// `per_load_flow` should follow the size of the feeders around a fault, not that of the grid.
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "der/automation/ivvc.h"
#include "der/automation/reliability.h"
#include "solve_town.h"

namespace {

using namespace der;

using flisr::DistGrid;

constexpr int feeders = 12;
constexpr int sections = 27;

// A feeder with 8 switches. Returns its end.
int add_feeder(DistGrid& grid, int node, const std::string& name) {
  for (int section = 0; section < sections; ++section) {
    const std::string number = name + "." + std::to_string(section);
    if (section % 7 == 0 || section % 7 == 3) {
      const bool breaker = section == 0;
      const int behind = grid.add_node("A" + number);
      grid.edges.push_back({.a = node,
                            .b = behind,
                            .switch_ = flisr::Switch{.name = "I" + number,
                                                     .kind = breaker ? "breaker" : "switch",
                                                     .remote = section % 2 == 0,
                                                     .fpi = section % 2 == 0}});
      node = behind;
    }
    const int next = grid.add_node("B" + number);
    grid.edges.push_back({.a = node, .b = next, .z = {0.2, 0.15}, .ampacity = 250, .rate = 0.05});
    grid.loads.push_back(
        {.node = next, .p_kw = 140 + 10.0 * (section % 5), .q_kvar = 50, .customers = 60});
    node = next;
  }
  return node;
}

// Feeders behind one transformer, each of which can be joined to the next one at its end. The
// neighbours can carry most transfers only in part.
void add_town(DistGrid& grid, int source, const std::string& name) {
  const int busbar = grid.add_node("poste " + name);
  grid.edges.push_back({.a = source, .b = busbar, .z = {0.02, 0.4}});
  std::vector<int> ends;
  for (int feeder = 0; feeder < feeders; ++feeder) {
    ends.push_back(add_feeder(grid, busbar, name + "." + std::to_string(feeder)));
  }
  for (int feeder = 0; feeder < feeders; ++feeder) {
    grid.edges.push_back({.a = ends[feeder],
                          .b = ends[(feeder + 1) % feeders],
                          .switch_ = flisr::Switch{.name = "T" + name + std::to_string(feeder),
                                                   .closed = false,
                                                   .remote = feeder % 2 == 0}});
  }
}

void year_of_faults(benchmark::State& state) {
  DistGrid grid;
  const int source = grid.add_node("source");
  grid.set_source(source);
  for (int town = 0; town < state.range(0); ++town) add_town(grid, source, std::to_string(town));
  std::size_t load_flows = 0;
  for (auto _ : state) {
    flisr::FaultStudy study(grid, {});
    benchmark::DoNotOptimize(flisr::reliability(study));
    load_flows = study.load_flows();
  }
  state.counters["sections"] = 1.0 * feeders * sections * state.range(0);
  state.counters["load_flows"] = static_cast<double>(load_flows);
  state.counters["per_load_flow"] = benchmark::Counter(
      static_cast<double>(load_flows),
      benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

// A long line with a tap changer at its source, a bank and an inverter on each of its quarters.
void day_of_volt_var_control(benchmark::State& state) {
  const int buses = static_cast<int>(state.range(0));
  Feeder feeder{.source = "0"};
  feeder.add_bus("0", 20);
  std::vector<ivvc::CapBank> banks;
  for (int bus = 1; bus < buses; ++bus) {
    const std::string name = std::to_string(bus);
    feeder.add_bus(name, 20);
    feeder.add_line(Line::balanced(
        {.frm = std::to_string(bus - 1), .to = name, .r = 4.0 / buses, .x = 4.0 / buses}));
    feeder.add_load(Load::balanced(name, 4000.0 / buses, 2000.0 / buses));
    if (bus % (buses / 4) != 0) continue;
    banks.push_back({.name = name, .bus = name, .q_step_kvar = 150, .n_steps = 4});
    feeder.add_der({.bus = name, .s_kva = 500, .p_kw = 300});
  }
  Series load;
  for (int hour = 0; hour < 24; ++hour)
    load.push_back(0.7 - 0.3 * std::cos(hour * std::numbers::pi / 12));
  int load_flows = 0;
  for (auto _ : state) load_flows = ivvc::run_ivvc(feeder, load, {}, banks).n_eval;
  state.counters["load_flows"] = load_flows;
  state.counters["per_load_flow"] = benchmark::Counter(
      load_flows, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

BENCHMARK(year_of_faults)->Arg(1)->Arg(10)->Unit(benchmark::kMillisecond);
BENCHMARK(day_of_volt_var_control)->Arg(20)->Arg(200)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(solve_town, flisr, "flisr")->Apply(one_and_ten);
BENCHMARK_CAPTURE(solve_town, ivvc, "ivvc")->Apply(one_and_ten);

}  // namespace
