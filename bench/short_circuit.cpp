// Computes single-phase faults in feeders, meshes and groups of coupled lines of growing size:
// parses the request, builds and solves the sequence networks, and gives every element its values.
// The time for each element grows as that of linear_circuits.
#include "shortcircuit/short_circuit.h"

#include <benchmark/benchmark.h>

#include <cmath>

#include "drawing.h"
#include "solve_town.h"

namespace {

const std::string section =
    element("R_X", "[0.01, 0.02]") + element("R0", "0.03") + element("X0", "0.06");

Drawing start(const std::string& point) {
  Drawing drawing;
  drawing.header("grid-voltage", "20000").header("cc-type", "1ph");
  drawing.add("SlackBus", element("Xd", "1") + element("X0", "1"), point, "N");
  return drawing;
}

// A feeder with a load at every point and the fault at its end.
std::string feeder(int elements) {
  Drawing drawing = start("0");
  for (int k = 0; k < elements / 2; ++k) {
    drawing.add("Impedance", section, std::to_string(k), std::to_string(k + 1));
    drawing.add("PQbus", element("Pload", "0.1"), std::to_string(k + 1), "N");
  }
  const int end = drawing.port_on(std::to_string(elements / 2));
  return drawing.header("fault-port-Id", std::to_string(end)).text();
}

// A square grid with a load at every point and the fault in the far corner.
std::string mesh(int elements) {
  Drawing drawing = start("0,0");
  const int side = static_cast<int>(std::sqrt(elements / 3.0));
  const auto point = [](int x, int y) { return std::to_string(x) + "," + std::to_string(y); };
  for (int x = 0; x < side; ++x) {
    for (int y = 0; y < side; ++y) {
      if (x + 1 < side) drawing.add("Impedance", section, point(x, y), point(x + 1, y));
      if (y + 1 < side) drawing.add("Impedance", section, point(x, y), point(x, y + 1));
      drawing.add("PQbus", element("Pload", "0.1"), point(x, y), "N");
    }
  }
  const int corner = drawing.port_on(point(side - 1, side - 1));
  return drawing.header("fault-port-Id", std::to_string(corner)).text();
}

// Lines side by side from one bus to another, each coupled with the next two.
std::string coupled_lines(int elements) {
  Drawing drawing = start("A");
  for (int k = 0; k < elements; ++k) {
    const auto with = [k](int other) { return std::to_string(k + other) + ";0.01;0.02"; };
    drawing.add("Impedance",
                section + element("lineId", std::to_string(k)) +
                    element("mutual0", k + 2 < elements ? with(1) + "|" + with(2) : ""),
                "A", "B");
  }
  return drawing.header("fault-port-Id", std::to_string(drawing.port_on("B"))).text();
}

void fault(benchmark::State& state, std::string (*draw)(int)) {
  const std::string text = draw(static_cast<int>(state.range(0)));
  Network network;
  const Request drawn(text);
  network.networkNeutralPortId = extractNetworkNeutralPortId(drawn);
  create_network(network, drawn);
  std::size_t elements = 0;
  for (auto _ : state) {
    const Request request(text);
    const ShortCircuitSolution solution = solve_short_circuit(request, network);
    elements = solution.elements.size();
  }
  state.counters["per_element"] = benchmark::Counter(
      static_cast<double>(elements),
      benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

BENCHMARK_CAPTURE(fault, feeder, feeder)
    ->RangeMultiplier(10)
    ->Range(100, 10000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(fault, mesh, mesh)
    ->RangeMultiplier(10)
    ->Range(100, 10000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(fault, coupled_lines, coupled_lines)
    ->RangeMultiplier(10)
    ->Range(100, 10000)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(solve_town, shortCircuit, "shortCircuit")->Apply(one_and_ten);

}  // namespace
