#pragma once

#include <benchmark/benchmark.h>

#include "base/deadline.h"
#include "server/solve.h"
#include "town.h"

/// Measures the whole way from such a request to its answer, for one town and for ten:
/// `BENCHMARK_CAPTURE(solve_town, loadFlow, "loadFlow")->Apply(one_and_ten)`.
inline void solve_town(benchmark::State& state, const char* problem_type) {
  const std::string request = town(problem_type, static_cast<int>(state.range(0)));
  for (auto _ : state) {
    const CalculationDeadline deadline(Deadline(40));  // as in the server
    if (!solve(request).answer.starts_with("<status>ok")) state.SkipWithError("no result");
  }
}

inline void one_and_ten(benchmark::internal::Benchmark* measurement) {
  measurement->Arg(1)->Arg(10)->Unit(benchmark::kMillisecond);
}
