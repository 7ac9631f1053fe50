// The whole way from the text of a request to the text of its answer, and the part of it that only
// writes the answer.
#include <benchmark/benchmark.h>

#include "grids.h"
#include "server/answer.h"
#include "server/solve.h"
#include "solve_town.h"

namespace {

void solve_request(benchmark::State& state, std::string (*draw)(int)) {
  const std::string text = draw(static_cast<int>(state.range(0)));
  std::size_t bytes = 0;
  for (auto _ : state) bytes = solve(text).answer.size();
  state.counters["answer_bytes"] = static_cast<double>(bytes);
}

void write_answer(benchmark::State& state, std::string (*draw)(int)) {
  const Solution solution = solve(draw(static_cast<int>(state.range(0))));
  for (auto _ : state) benchmark::DoNotOptimize(build_response(*solution.network));
}

BENCHMARK_CAPTURE(solve_request, ladder, ladder)
    ->RangeMultiplier(10)
    ->Range(1000, 100000)
    ->MinTime(3)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(solve_request, mesh, mesh)
    ->RangeMultiplier(10)
    ->Range(1000, 100000)
    ->MinTime(3)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(write_answer, ladder, ladder)
    ->RangeMultiplier(10)
    ->Range(1000, 100000)
    ->MinTime(3)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(solve_town, linearSystem, "linearSystem")->Apply(one_and_ten);
BENCHMARK_CAPTURE(solve_town, loadFlow, "loadFlow")->Apply(one_and_ten);
BENCHMARK_CAPTURE(solve_town, ami, "ami")->Apply(one_and_ten);

}  // namespace
