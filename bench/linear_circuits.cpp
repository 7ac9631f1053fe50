// Reads, builds and solves linear circuits of growing size. The time for each element may grow by
// no more than three times from 1,000 to 100,000 elements.
#include <benchmark/benchmark.h>

#include "grids.h"
#include "request/request.h"

namespace {

void solve(benchmark::State& state, std::string (*draw)(int)) {
  const std::string text = draw(static_cast<int>(state.range(0)));
  std::size_t elements = 0;
  for (auto _ : state) {
    const Request request(text);
    Network network;
    network.networkNeutralPortId = extractNetworkNeutralPortId(request);
    create_network(network, request);
    setNetworkFrequency(network, Frequency::of_sources, {});
    if (!network.potentials()) state.SkipWithError(network.errorMessage.c_str());
    elements = network.networkComponents.size();
  }
  state.counters["per_element"] = benchmark::Counter(
      static_cast<double>(elements),
      benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

BENCHMARK_CAPTURE(solve, ladder, ladder)
    ->RangeMultiplier(10)
    ->Range(100, 100000)
    ->MinTime(3)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(solve, mesh, mesh)
    ->RangeMultiplier(10)
    ->Range(100, 100000)
    ->MinTime(3)
    ->Unit(benchmark::kMillisecond);

}  // namespace
