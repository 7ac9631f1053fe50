// Load flows of meshed networks of growing size by each method, beside what KLU needs for the
// equations of Newton-Raphson alone. A Newton-Raphson run may take 1.5 times as long.
#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>

#include "drawing.h"
#include "loadflow/fast_decoupled.h"
#include "loadflow/gauss_seidel.h"
#include "loadflow/newton_raphson.h"
#include "request/request.h"

namespace {

// A transmission grid with 1.4 lines for each bus and a generator on every tenth.
std::string mesh(int buses) {
  Drawing drawing;
  drawing.header("solve", "loadFlow").header("grid-voltage", "100000");
  const int side = static_cast<int>(std::sqrt(buses));
  const auto point = [](int x, int y) { return std::to_string(x) + "," + std::to_string(y); };
  const auto value = [](const char* tag, double x) { return element(tag, std::to_string(x)); };
  for (int y = 0; y < side; ++y) {
    for (int x = 0; x < side; ++x) {
      const int k = x + side * y;
      const std::string load = value("Pload", 8 + k % 5) + value("Qload", 2 + k % 3);
      if (k == 0) {
        drawing.add("SlackBus", value("V", 102), point(x, y), "N");
      } else if (k % 10 == 5) {
        drawing.add("PVbus", value("V", 100 + k % 3) + value("Pgen", 100) + load, point(x, y), "N");
      } else {
        drawing.add("PQbus", load, point(x, y), "N");
      }
      const std::string line = element("R_X", "[0.5, " + std::to_string(2 + k % 4) + "]");
      if (x + 1 < side) drawing.add("Impedance", line, point(x, y), point(x + 1, y));
      if (y + 1 < side && (x + 2 * y) % 5 < 2) {
        drawing.add("Impedance", line, point(x, y), point(x, y + 1));
      }
    }
  }
  return drawing.text();
}

struct Drawn : Network {
  explicit Drawn(const std::string& text) {
    const Request request(text);
    networkNeutralPortId = extractNetworkNeutralPortId(request);
    Ubase = 100;
    create_network(*this, request);
    getAdmittanceMatrix();
  }
};

using Factory = LoadFlow (*)();
LoadFlow by_newton_raphson() { return newton_raphson::solver(1e-6); }
LoadFlow by_fast_decoupled() { return fast_decoupled::solver(1e-6); }
LoadFlow by_gauss_seidel() { return gauss_seidel::solver(1e-6); }

// The first run on a network.
void first_run(benchmark::State& state, Factory solver) {
  Drawn network(mesh(static_cast<int>(state.range(0))));
  for (auto _ : state) {
    state.PauseTiming();
    for (Dipole* dipole : network.networkComponents) dipole->phase = 0;
    state.ResumeTiming();
    solver()(network);
  }
  state.counters["iterations"] = network.iterations;
  state.counters["converged"] = *network.converged;
}

// Further runs of the same solver, as regulation loops need them.
void next_run(benchmark::State& state, Factory factory) {
  Drawn network(mesh(static_cast<int>(state.range(0))));
  const LoadFlow solver = factory();
  for (auto _ : state) {
    state.PauseTiming();
    for (Dipole* dipole : network.networkComponents) dipole->phase = 0;
    state.ResumeTiming();
    solver(network);
  }
  state.counters["iterations"] = network.iterations;
}

// Ordering, and three times factorisation and solution, of the Jacobian at the start.
void bare_klu(benchmark::State& state) {
  const Drawn network(mesh(static_cast<int>(state.range(0))));
  const BusTable table = network.busTable();
  const SparseMatrix<Complex> Y = network.admittanceMatrixPU();
  std::vector<int> place(Y.size());
  int size = 0;
  for (const int node : table.nodes({BusKind::PV, BusKind::PQ})) {
    place[node] = size;
    size += table.kind[node] == BusKind::PQ ? 2 : 1;
  }
  std::vector<Entry<double>> entries;
  const auto is_free = [&](int node) {
    return table.kind[node] >= BusKind::PQ && table.kind[node] <= BusKind::PV;
  };
  for (int j = 1; j < Y.size(); ++j) {
    for (int k = Y.starts[j]; k < Y.starts[j + 1]; ++k) {
      const int i = Y.rows[k];
      if (i == 0 || !is_free(i) || !is_free(j)) continue;
      const double G = Y.values[k].real(), B = Y.values[k].imag();
      const bool row = table.kind[i] == BusKind::PQ, column = table.kind[j] == BusKind::PQ;
      entries.push_back({place[i], place[j], -B});
      if (row) entries.push_back({place[i] + 1, place[j], -G});
      if (column) entries.push_back({place[i], place[j] + 1, G});
      if (row && column) entries.push_back({place[i] + 1, place[j] + 1, -B});
    }
  }
  const SparseMatrix<double> jacobian(size, entries);
  std::vector<double> right_side(size, 1.0);
  for (auto _ : state) {
    SparseSolver<double> solver(jacobian, {.block_triangular = false});
    for (int iteration = 0; iteration < 3; ++iteration) {
      solver.factor(jacobian);
      solver.solve(right_side);
    }
  }
}

void sizes(benchmark::internal::Benchmark* measurement) {
  measurement->Arg(100)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);
}
BENCHMARK(bare_klu)->Apply(sizes);
BENCHMARK_CAPTURE(first_run, newton_raphson, by_newton_raphson)->Apply(sizes);
BENCHMARK_CAPTURE(next_run, newton_raphson, by_newton_raphson)->Apply(sizes);
BENCHMARK_CAPTURE(first_run, fast_decoupled, by_fast_decoupled)->Apply(sizes);
BENCHMARK_CAPTURE(first_run, gauss_seidel, by_gauss_seidel)->Apply(sizes);

}  // namespace
