// The cheapest operation of a site over a day, a week and a year. A week of quarter hours with a
// grid link should take about 0.1 s, and a step of a year five times as long as one of a week. On
// an island the commitment of the sets takes nearly all of the time.
#include "der/dispatch/dispatch.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "solve_town.h"

namespace {

using namespace der::dispatch;

// Offices with panels, a battery and load that can move; no day is like another.
DispatchProblem site(int steps, double dt_h) {
  DispatchProblem problem{
      .storages = {{.name = "B", .e_kwh = 1000, .p_ch_max = 300, .p_dis_max = 300}},
      .renewables = {{.name = "PV"}},
      .dt_h = dt_h};
  problem.demand.shift_max_frac = 0.1;
  for (int t = 0; t < steps; ++t) {
    const double angle = std::fmod(t * dt_h, 24) * std::numbers::pi / 12;
    const double weather = 0.7 + 0.3 * std::sin(0.37 * t);
    problem.demand.load.push_back(400 - 150 * std::cos(angle - 1) + 40 * std::sin(1.7 * t));
    problem.renewables[0].p_avail.push_back(std::max(0.0, -900 * std::cos(angle)) * weather);
  }
  return problem;
}

GridLink grid(int steps, double dt_h) {
  GridLink grid{.price_export = {40}, .p_export_max = 500, .demand_charge = 2000};
  for (int t = 0; t < steps; ++t) {
    const double hour = std::fmod(t * dt_h, 24);
    grid.price_import.push_back(hour < 7 || hour >= 23 ? 60 : hour < 18 ? 90 : 160);
  }
  return grid;
}

void solve(benchmark::State& state, const DispatchProblem& problem) {
  for (auto _ : state) {
    const DispatchResult result = solve_dispatch(problem);
    if (result.status != "Optimal") state.SkipWithError("not optimal");
  }
  state.counters["per_step"] = benchmark::Counter(
      static_cast<double>(problem.demand.load.size()),
      benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void grid_quarter_hours(benchmark::State& state) {
  const int steps = static_cast<int>(state.range(0)) * 96;
  DispatchProblem problem = site(steps, 0.25);
  problem.grid = grid(steps, 0.25);
  solve(state, problem);
}

void grid_hours(benchmark::State& state) {
  const int steps = static_cast<int>(state.range(0)) * 24;
  DispatchProblem problem = site(steps, 1);
  problem.grid = grid(steps, 1);
  solve(state, problem);
}

void island_hours(benchmark::State& state) {
  DispatchProblem problem = site(static_cast<int>(state.range(0)) * 24, 1);
  for (const double kw : {150, 250}) {
    problem.gensets.push_back(
        {.name = std::to_string(kw), .p_rated = kw, .min_up = 4, .min_down = 3});
  }
  solve(state, problem);
}

// Three sets of which one starts at no cost: many plans cost nearly the same.
void island_like_sets(benchmark::State& state) {
  DispatchProblem problem = site(static_cast<int>(state.range(0)) * 24, 1);
  problem.renewables.clear();
  for (const char* name : {"A", "B", "C"})
    problem.gensets.push_back({.name = name, .p_rated = 400});
  problem.gensets.front().start_cost = 0;
  solve(state, problem);
}

BENCHMARK(grid_quarter_hours)->Arg(1)->Arg(7)->Arg(28)->Unit(benchmark::kMillisecond);
BENCHMARK(grid_hours)->Arg(7)->Arg(365)->Unit(benchmark::kMillisecond);
BENCHMARK(island_hours)->Arg(1)->Arg(7)->Unit(benchmark::kMillisecond);
BENCHMARK(island_like_sets)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(solve_town, dispatch, "dispatch")->Apply(one_and_ten);
BENCHMARK_CAPTURE(solve_town, vpp, "vpp")->Apply(one_and_ten);

}  // namespace
