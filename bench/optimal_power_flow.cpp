// The optimal power flow of a day on radial feeders with sun, a battery and, in the second
// measurement, cheap generating sets for which there is no use at noon. The time for each bus
// should stay nearly flat up to some hundred buses.
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "der/opf/opf.h"
#include "solve_town.h"

namespace {

using namespace der;

std::string name(int bus) { return "N" + std::to_string(bus); }

// A main line with branches of 10 buses, whose voltage falls by a few percent whatever its size.
Feeder radial_feeder(int buses) {
  constexpr int branch = 10;
  Feeder feeder{.source = name(0)};
  feeder.add_bus(name(0), 12.66);
  // The longest path has fewer than branch + buses / branch lines, so it stays below 12 / 8 = 1.5
  // ohms of resistance and 12 / 10 = 1.2 of reactance at any size.
  const double ohm = 12.0 / (branch + buses / branch);
  for (int bus = 1; bus < buses; ++bus) {
    feeder.add_bus(name(bus), 12.66);
    const int upstream = bus % branch == 0 ? bus - branch : bus - 1;
    feeder.add_line(
        Line::balanced({.frm = name(upstream), .to = name(bus), .r = ohm / 8, .x = ohm / 10}));
    feeder.add_load(Load::balanced(name(bus), 3700.0 / buses, 2000.0 / buses));
  }
  return feeder;
}

OPFProblem day(int buses) {
  OPFProblem problem{.feeder = radial_feeder(buses), .v_min = 0.9};
  Series sun;
  for (int hour = 0; hour < 24; ++hour) {
    // Taken at the middle of the hour. The sun peaks in hours 11 and 12 at about 694, the load in
    // hour 17, and the price is high from 18 to 23, which gives the battery a reason to shift
    // energy.
    const double angle = (hour + 0.5) * std::numbers::pi / 12;
    problem.load_profile.push_back(0.7 - 0.3 * std::cos(angle - 1.5));
    problem.price_import.push_back(hour >= 18 && hour < 23 ? 160 : 100);
    sun.push_back(std::max(0.0, -700 * std::cos(angle)));
  }
  problem.renewables = {{.bus = name(buses / 2), .p_avail = sun, .s_kva = 900},
                        {.bus = name(buses - 1), .p_avail = sun, .s_kva = 900}};
  problem.storages = {{.bus = name(buses / 3), .e_kwh = 1500, .p_max = 500}};
  return problem;
}

// Each house with sun and a battery, in quarter hours.
OPFProblem street(int houses) {
  OPFProblem problem{.feeder = {.source = name(0)}, .v_source = 1.02, .dt_h = 0.25};
  Series sun;
  for (int step = 0; step < 96; ++step) {
    const double angle = (step + 0.5) * std::numbers::pi / 48;
    problem.load_profile.push_back(0.7 - 0.3 * std::cos(angle - 1.5));
    // Steps are quarter hours: 68 to 88 is 17:00 to 22:00, and those below 24 lie before 6:00.
    problem.price_import.push_back(step >= 68 && step < 88 ? 180 : step < 24 ? 60 : 110);
    sun.push_back(std::max(0.0, -4 * std::cos(angle)));
  }
  problem.feeder.add_bus(name(0), 0.4);
  for (int house = 1; house <= houses; ++house) {
    problem.feeder.add_bus(name(house), 0.4);
    // Houses 1 and 2 hang from bus 0, 3 to 5 from house 1, 6 to 8 from house 2. The upstream
    // number is always smaller, so its bus exists already. Lines get shorter as houses are added,
    // which offsets the larger current near the source.
    problem.feeder.add_line(Line::balanced(
        {.frm = name(house / 3), .to = name(house), .r = 0.4 / houses, .x = 0.1 / houses}));
    problem.feeder.add_load(Load::balanced(name(house), 1 + house % 3, 0.3));
    // The sun reaches nearly 4 at noon, more than the largest load of 3, so houses have a surplus
    // to store or feed in.
    problem.renewables.push_back({.bus = name(house), .p_avail = sun, .s_kva = 5});
    problem.storages.push_back({.bus = name(house), .e_kwh = 10, .p_max = 3, .deg_cost = 10});
  }
  return problem;
}

void solve(benchmark::State& state, const OPFProblem& problem) {
  int solves = 0;
  for (auto _ : state) {
    const OPFResult result = solve_opf(problem);
    if (result.status != "Optimal") state.SkipWithError("not proven in time");
    // The key has to match the accented spelling of the result. The count kept is that of the last
    // round.
    solves = static_cast<int>(*result.kpi.at("itérations").number());
  }
  // Divides by the argument of the benchmark, which is buses for day() but houses for street(),
  // where a house stands for 96 steps instead of 24.
  state.counters["per_bus"] = benchmark::Counter(
      static_cast<double>(state.range(0)),
      benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
  state.counters["solves"] = solves;
}

void sun_and_battery(benchmark::State& state) {
  solve(state, day(static_cast<int>(state.range(0))));
}

void with_sets(benchmark::State& state) {
  OPFProblem problem = day(static_cast<int>(state.range(0)));
  // Needs at least 26 buses because of name(25). The second set has the cheapest fuel but also an
  // hourly and a start cost, so whether it pays depends on how long and how hard it runs.
  problem.gensets = {
      {.bus = name(5), .p_rated = 600, .fuel_price = 250},
      {.bus = name(18), .p_rated = 400, .fuel_price = 240, .om_per_hour = 3000, .start_cost = 9000},
      {.bus = name(25), .p_rated = 400, .fuel_price = 275}};
  solve(state, problem);
}

void houses_in_quarter_hours(benchmark::State& state) {
  solve(state, street(static_cast<int>(state.range(0))));
}

BENCHMARK(sun_and_battery)->Arg(33)->Arg(100)->Arg(300)->Unit(benchmark::kMillisecond);
BENCHMARK(with_sets)->Arg(33)->Unit(benchmark::kMillisecond);
BENCHMARK(houses_in_quarter_hours)->Arg(10)->Arg(30)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(solve_town, opf, "opf")->Apply(one_and_ten)->Arg(40);

}  // namespace
