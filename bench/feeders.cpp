// Load flows, hosting capacities and a year of time series on radial feeders with unbalanced loads.
// The time for each bus and sweep should stay nearly flat from 100 to 100,000 buses, and a load
// flow of 10,000 buses should take less than 15 ms. The whole request of a drawn feeder grows with
// its size too, most of it being reading and writing.
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "der/feeder/hosting_capacity.h"
#include "der/feeder/loadflow3ph.h"
#include "der/feeder/time_series.h"
#include "drawing.h"
#include "server/solve.h"
#include "solve_town.h"

namespace {

using namespace der;

// The number keeps a bus apart from the bare "N", which drawn_load_flow uses for the neutral.
std::string name(int bus) { return "N" + std::to_string(bus); }

// A main line with branches of 20 buses, whose voltage falls by a few percent whatever its size.
Feeder radial_feeder(int buses) {
  constexpr int branch = 20;
  Feeder feeder{.source = name(0)};
  feeder.add_bus(name(0), 20);
  // Bus 40 hangs from bus 20, while 41 to 59 follow 40 one after another. The longest path thus
  // has just under branch + buses / branch lines, which keeps it near 10 km: 100 buses give 0.4 km
  // a line and 23 lines to bus 99, or 9.2 km.
  const double length_km = 10.0 / (branch + buses / branch);
  for (int bus = 1; bus < buses; ++bus) {
    feeder.add_bus(name(bus), 20);
    const int upstream = bus % branch == 0 ? bus - branch : bus - 1;
    feeder.add_line(Line::from_sequence({.frm = name(upstream),
                                         .to = name(bus),
                                         .length_km = length_km,
                                         .r1 = 0.2,
                                         .x1 = 0.35,
                                         .ampacity = 400}));
    // The feeder carries about 4000 kW at any size. The phases take 0.5, 0.3 and 0.2 of a bus's
    // share, and phase c has no reactive part.
    const double kw = 4000.0 / buses;
    feeder.add_load(
        {.bus = name(bus),
         .s = {{"a", {0.5 * kw, 0.2 * kw}}, {"b", {0.3 * kw, 0.1 * kw}}, {"c", 0.2 * kw}}});
  }
  return feeder;
}

// Gives the time for one unit of work: `number` is what a single iteration handles, and kInvert
// turns units per second into seconds per unit. With 1000 buses, 5 sweeps and 10 ms a run, that is
// 10 ms / 5000 = 2 µs.
void count_buses(benchmark::State& state, const char* counter, double number) {
  state.counters[counter] = benchmark::Counter(
      number, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void load_flow(benchmark::State& state) {
  const Feeder feeder = radial_feeder(static_cast<int>(state.range(0)));
  int sweeps = 0;
  for (auto _ : state) {
    const LoadFlowResult result = loadflow3ph::solve(feeder);
    if (!result.converged) state.SkipWithError("not converged");
    sweeps = result.iterations;
  }
  count_buses(state, "per_bus_and_sweep", static_cast<double>(state.range(0)) * sweeps);
  state.counters["sweeps"] = sweeps;
}

// What one more load flow takes on a feeder that is made ready, with slightly other loads.
void next_load_flow(benchmark::State& state) {
  const Feeder feeder = radial_feeder(static_cast<int>(state.range(0)));
  // Made before the loop, so that its preparation stays out of the measured time, unlike in
  // load_flow.
  loadflow3ph::Sweep sweep(feeder);
  int sweeps = 0;
  double load_scale = 1;
  for (auto _ : state) {
    // Swings between two values, 2.01 - 1 = 1.01 and 2.01 - 1.01 = 1, so that no run repeats the
    // loads of the one before and they do not drift over many runs.
    load_scale = 2.01 - load_scale;
    sweeps = sweep.solve({.load_scale = load_scale}).iterations;
  }
  count_buses(state, "per_bus_and_sweep", static_cast<double>(state.range(0)) * sweeps);
}

void hosting(benchmark::State& state) {
  const int buses = static_cast<int>(state.range(0));
  const Feeder feeder = radial_feeder(buses);
  double found = 0;
  for (auto _ : state) found = loadflow3ph::hosting_capacity(feeder, name(buses / 2));
  count_buses(state, "per_bus", buses);
  state.counters["kW"] = found;
}

void year(benchmark::State& state) {
  Feeder feeder = radial_feeder(static_cast<int>(state.range(0)));
  feeder.add_der({.bus = name(5), .s_kva = 1000, .control = {.mode = "volt_var"}, .name = "PV"});
  std::vector<double> load;
  std::vector<double> sun;
  for (int hour = 0; hour < 8760; ++hour) {
    // Hour 0 gives a load of 0.4 and no sun, hour 12 a load of 1 and a sun of 900. The cosine is
    // positive around midnight, which max() cuts off to zero.
    const double angle = hour % 24 * std::numbers::pi / 12;
    load.push_back(0.7 - 0.3 * std::cos(angle));
    sun.push_back(std::max(0.0, -900 * std::cos(angle)));
  }
  for (auto _ : state) {
    benchmark::DoNotOptimize(loadflow3ph::time_series(feeder, load, {.der_profiles = {sun}}));
  }
}

void drawn_load_flow(benchmark::State& state) {
  const int buses = static_cast<int>(state.range(0));
  constexpr int branch = 20;
  Drawing drawing;
  drawing.header("solve", "distributionLoadFlow").header("grid-voltage", "20000");
  drawing.add("SlackBus", element("V", "20"), name(0), "N");
  // Text from to_string has six decimals. At 100,000 buses the load below still reads 0.000040,
  // but much larger drawings would lose their digits and in the end have loads of zero.
  const std::string ohm = std::to_string(3.0 / (branch + buses / branch));
  for (int bus = 1; bus < buses; ++bus) {
    const int upstream = bus % branch == 0 ? bus - branch : bus - 1;
    drawing.add("Impedance", element("R_X", "[" + ohm + ", " + ohm + "]"), name(upstream),
                name(bus));
    drawing.add("PQbus", element("Pload", std::to_string(4.0 / buses)), name(bus), "N");
  }
  const std::string request = drawing.text();
  for (auto _ : state) {
    // A refused request would return early and pass for a fast one, so the status is checked in
    // the loop.
    if (!solve(request).answer.starts_with("<status>ok")) state.SkipWithError("refused");
  }
  count_buses(state, "per_bus", buses);
}

BENCHMARK(drawn_load_flow)->RangeMultiplier(10)->Range(100, 100000)->Unit(benchmark::kMillisecond);
BENCHMARK(load_flow)->RangeMultiplier(10)->Range(100, 100000)->Unit(benchmark::kMillisecond);
BENCHMARK(next_load_flow)->RangeMultiplier(10)->Range(100, 100000)->Unit(benchmark::kMillisecond);
BENCHMARK(hosting)->RangeMultiplier(10)->Range(100, 100000)->Unit(benchmark::kMillisecond);
BENCHMARK(year)->Arg(30)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(solve_town, distributionLoadFlow, "distributionLoadFlow")->Apply(one_and_ten);
BENCHMARK_CAPTURE(solve_town, timeSeries, "timeSeries")->Apply(one_and_ten);
BENCHMARK_CAPTURE(solve_town, hostingCapacity, "hostingCapacity")->Apply(one_and_ten);

}  // namespace
