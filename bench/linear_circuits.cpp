// Reads, builds and solves linear circuits of growing size. The time for each element may grow by
// no more than three times from 1,000 to 100,000 elements.
#include <benchmark/benchmark.h>

#include <cmath>

#include "drawing.h"
#include "request/request.h"

namespace {

const std::string series = element("R_X", "[0.01, 0.02]");
const std::string load = element("R", "100");

void draw_source(Drawing& drawing, const std::string& point) {
  drawing.add("ACvoltageSource", element("E", "230") + element("f", "50"), "N", point);
}

// A line with a load at every point.
std::string ladder(int elements) {
  Drawing drawing;
  draw_source(drawing, "0");
  for (int k = 0; k < elements / 2; ++k) {
    drawing.add("Impedance", series, std::to_string(k), std::to_string(k + 1));
    drawing.add("Resistor", load, std::to_string(k + 1), "N");
  }
  return drawing.text();
}

// A square grid with a load at every point.
std::string mesh(int elements) {
  Drawing drawing;
  draw_source(drawing, "0,0");
  const int side = static_cast<int>(std::sqrt(elements / 3.0));
  const auto point = [](int x, int y) { return std::to_string(x) + "," + std::to_string(y); };
  for (int x = 0; x < side; ++x) {
    for (int y = 0; y < side; ++y) {
      if (x + 1 < side) drawing.add("Impedance", series, point(x, y), point(x + 1, y));
      if (y + 1 < side) drawing.add("Impedance", series, point(x, y), point(x, y + 1));
      drawing.add("Resistor", load, point(x, y), "N");
    }
  }
  return drawing.text();
}

void solve(benchmark::State& state, std::string (*draw)(int)) {
  const std::string text = draw(static_cast<int>(state.range(0)));
  std::size_t elements = 0;
  for (auto _ : state) {
    const Request request(text);
    Network network;
    network.networkNeutralPortId = extractNetworkNeutralPortId(request);
    create_network(network, request);
    setNetworkFrequency(network, "linearSystem", {});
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
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(solve, mesh, mesh)
    ->RangeMultiplier(10)
    ->Range(100, 100000)
    ->Unit(benchmark::kMillisecond);

}  // namespace
