// A network with as many devices as buses after a fault: 60 s of 30 devices should take less than
// a second, and the time for each device and step stay nearly flat up to hundreds of devices.
#include <benchmark/benchmark.h>

#include "der/dynamics/events.h"
#include "solve_town.h"

namespace {

using namespace der::rms;

// A feeder with branches. Machines and inverters of every kind take turns along it.
RMSSimulator feeder(int buses) {
  RNetwork net{.n = buses, .s_base_mva = 10};
  Devices devices;
  devices.add(Grid{.bus = 0, .zth = {0.002, 0.02}});
  const double share = 30.0 / buses;
  for (int bus = 1; bus < buses; ++bus) {
    const int upstream = bus % 6 == 0 ? bus - 6 : bus - 1;
    net.add_line({.i = upstream, .j = bus, .r = 0.01 * share, .x = 0.03 * share});
    net.add_load(bus, Complex(0.03, 0.01) * share);
    const double s_mva = 0.5 * share;
    switch (bus % 5) {
      case 0:
        devices.add(SyncGen{.bus = bus, .s_mva = s_mva, .D = 1, .Td0p = 5, .Ka = 20});
        break;
      case 1:
        devices.add(InductionMachine{.bus = bus, .s_mva = s_mva / 2});
        break;
      case 2:
        devices.add(GridForming{.bus = bus, .s_mva = s_mva, .p_set = 0.4});
        break;
      default:
        devices.add(GridFollowing{.bus = bus, .s_mva = s_mva, .R = 0.05, .kv = 1});
    }
  }
  return {std::move(net), std::move(devices)};
}

void simulate(benchmark::State& state) {
  const int devices = static_cast<int>(state.range(0));
  const double t_end = static_cast<double>(state.range(1));
  for (auto _ : state) {
    benchmark::DoNotOptimize(feeder(devices).run(
        {.t_end = t_end, .record_every = 10, .events = fault(2, 1, 1.1, 0.05)}));
  }
  state.counters["per_device_and_step"] =
      benchmark::Counter(devices * t_end * 1000, benchmark::Counter::kIsIterationInvariantRate |
                                                     benchmark::Counter::kInvert);
}

BENCHMARK(simulate)->Args({30, 60})->Unit(benchmark::kMillisecond);
BENCHMARK(simulate)->ArgsProduct({{10, 30, 100, 300, 1000}, {2}})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(solve_town, dynamics, "dynamics")->Apply(one_and_ten);
BENCHMARK_CAPTURE(solve_town, microgridTest, "microgridTest")->Apply(one_and_ten);

}  // namespace
