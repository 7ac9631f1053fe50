// Load flows of meshed networks of growing size by each method, beside what KLU alone needs for the
// equations of three Newton-Raphson iterations: a run may take 1.5 times as long. Gauss-Seidel
// stops at its cap on such networks.
#include <benchmark/benchmark.h>

#include <cmath>

#include "drawing.h"
#include "loadflow/fast_decoupled.h"
#include "loadflow/gauss_seidel.h"
#include "loadflow/newton_raphson.h"
#include "loadflow/regulation.h"
#include "request/request.h"
#include "server/solve.h"

namespace {

using Data = std::initializer_list<std::pair<const char*, double>>;

std::string elements(const Data& data) {
  std::string text;
  for (const auto& [tag, value] : data) text += element(tag, std::to_string(value));
  return text;
}

std::string impedance(double R, double X) {
  return element("R_X", "[" + std::to_string(R) + ", " + std::to_string(X) + "]");
}

// A transmission grid with 1.4 lines for each bus and a generator on every tenth.
std::string mesh(int buses) {
  Drawing drawing;
  drawing.header("solve", "loadFlow").header("grid-voltage", "100000");
  const int side = static_cast<int>(std::sqrt(buses));
  const auto point = [](int x, int y) { return std::to_string(x) + "," + std::to_string(y); };
  for (int k = 0; k < side * side; ++k) {
    const int x = k % side, y = k / side;
    const std::string load = elements({{"Pload", 3 + k % 5}, {"Qload", 1 + k % 3}});
    if (k == 0) {
      drawing.add("SlackBus", elements({{"V", 102}}), point(x, y), "N");
    } else if (k % 10 == 5) {
      drawing.add("PVbus", load + elements({{"V", 100 + k % 3}, {"Pgen", 50}}), point(x, y), "N");
    } else {
      drawing.add("PQbus", load, point(x, y), "N");
    }
    const std::string line = impedance(0.1, 2 + k % 4);
    if (x + 1 < side) drawing.add("Impedance", line, point(x, y), point(x + 1, y));
    if (y + 1 < side && (x + 2 * y) % 5 < 2) {
      drawing.add("Impedance", line, point(x, y), point(x, y + 1));
    }
  }
  return drawing.text();
}

// A feeder with every kind of regulating equipment, each of which has to move.
std::string feeder(int points) {
  Drawing drawing;
  drawing.header("solve", "loadFlow").header("grid-voltage", "20000");
  const std::string automatic = element("tapMode", "auto") + element("capMode", "auto");
  drawing.add("SlackBus", elements({{"V", 20}}), "grid", "N");
  drawing.add("Impedance", impedance(0.1, 2) + automatic + elements({{"tapVset", 1.04}}), "grid",
              "0");
  for (int k = 0; k < points; ++k) {
    const std::string next = std::to_string(k + 1);
    drawing.add("Impedance", impedance(8.0 / points, 10.0 / points), std::to_string(k), next);
    drawing.add("PQbus", elements({{"Pload", 12.0 / points}, {"Qload", 5.0 / points}}), next, "N");
  }
  const auto add = [&](const char* type, const char* equipment, const Data& data, double place) {
    drawing.add(type, element("derType", equipment) + automatic + elements(data),
                std::to_string(static_cast<int>(place * points)), "N");
  };
  drawing.add("PVbus",
              element("qlimMode", "fixed") +
                  elements({{"V", 20.4}, {"Pgen", 2}, {"Qmax", 1}, {"Qmin", -1}}),
              std::to_string(points / 3), "N");
  add("PVbus", "dfig", {{"V", 20}, {"Pgen", 1}, {"dfSn", 2}}, 0.5);
  add("PQbus", "motor", {{"imSn", 1}, {"imLoad", 0.7}}, 0.6);
  add("PQbus", "capbank", {{"capSteps", 6}, {"capQstep", 0.3}}, 0.7);
  add("PVbus", "statcom", {{"statQmax", 2}}, 0.8);
  add("PVbus", "svc", {{"statQmax", 1}}, 1);
  return drawing.text();
}

/// The network of a request, ready for its load flow.
struct Drawn : Network {
  explicit Drawn(const std::string& text) {
    const Request request(text);
    networkNeutralPortId = extractNetworkNeutralPortId(request);
    Ubase = request.header("grid-voltage").number().value() / 1000;
    create_network(*this, request);
    regulation::normalize(*this, true);
    getAdmittanceMatrix();
  }
};

// Ordering, and three times factorisation and solution, of the Jacobian for voltages of 1 per unit.
void bare_klu(benchmark::State& state) {
  const Drawn network(mesh(static_cast<int>(state.range(0))));
  const BusTable table = network.busTable();
  int size = 0;
  std::vector<int> angle(network.numNodes, -1), magnitude(network.numNodes, -1);
  for (const int node : table.nodes({BusKind::PV, BusKind::PQ})) {
    angle[node] = size++;
    if (table.kind[node] == BusKind::PQ) magnitude[node] = size++;
  }
  std::vector<Entry<double>> entries;
  const auto add = [&entries](int row, int column, double value) {
    if (row >= 0 && column >= 0) entries.push_back({row, column, value});
  };
  const SparseMatrix<Complex> Y = network.admittanceMatrixPU();
  for (int j = 1; j < Y.size(); ++j) {
    for (int k = Y.starts[j]; k < Y.starts[j + 1]; ++k) {
      const int i = Y.rows[k];
      add(angle[i], angle[j], -Y.values[k].imag());
      add(angle[i], magnitude[j], Y.values[k].real());
      add(magnitude[i], angle[j], -Y.values[k].real());
      add(magnitude[i], magnitude[j], -Y.values[k].imag());
    }
  }
  const SparseMatrix<double> jacobian(size, entries);
  for (auto _ : state) {
    SparseSolver<double> solver(jacobian, {.block_triangular = false});
    for (int iteration = 0; iteration < 3; ++iteration) {
      std::vector<double> right_side(size, 1);
      solver.factor(jacobian);
      solver.solve(right_side);
    }
  }
}

using Factory = LoadFlow (*)();
LoadFlow newton() { return newton_raphson::solver(1e-6); }
LoadFlow decoupled() { return fast_decoupled::solver(1e-6); }
LoadFlow seidel() { return gauss_seidel::solver(1e-6); }

void run(benchmark::State& state, Factory factory, bool same_solver) {
  Drawn network(mesh(static_cast<int>(state.range(0))));
  LoadFlow solver = factory();
  solver(network);
  for (auto _ : state) {
    state.PauseTiming();
    for (Dipole* dipole : network.networkComponents) dipole->phase = 0;
    state.ResumeTiming();
    if (!same_solver) solver = factory();
    solver(network);
  }
  state.counters["iterations"] = network.iterations;
}

void first_run(benchmark::State& state, Factory factory) { run(state, factory, false); }

// As regulation loops need it.
void next_run(benchmark::State& state, Factory factory) { run(state, factory, true); }

void regulated_feeder(benchmark::State& state) {
  const std::string text = feeder(static_cast<int>(state.range(0)));
  int runs = 0;
  for (auto _ : state) {
    state.PauseTiming();
    Drawn network(text);
    runs = 0;
    const LoadFlow solver = newton();
    state.ResumeTiming();
    regulation::solve_load_flow(network, [&](Network& same) {
      solver(same);
      ++runs;
    });
    if (!*network.converged) state.SkipWithError(network.errorMessage.c_str());
  }
  state.counters["solver_runs"] = runs;
}

// The whole way from the text of a request to the text of its answer.
void request_to_answer(benchmark::State& state) {
  const std::string text = mesh(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    if (!*solve(text).network->converged) state.SkipWithError("not converged");
  }
}

void sizes(benchmark::internal::Benchmark* measurement) {
  measurement->Arg(100)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);
}
BENCHMARK(bare_klu)->Apply(sizes);
BENCHMARK_CAPTURE(first_run, newton_raphson, newton)->Apply(sizes);
BENCHMARK_CAPTURE(next_run, newton_raphson, newton)->Apply(sizes);
BENCHMARK_CAPTURE(first_run, fast_decoupled, decoupled)->Apply(sizes);
BENCHMARK_CAPTURE(next_run, fast_decoupled, decoupled)->Apply(sizes);
BENCHMARK_CAPTURE(first_run, gauss_seidel, seidel)->Apply(sizes);
BENCHMARK(request_to_answer)->Apply(sizes);
BENCHMARK(regulated_feeder)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);

}  // namespace
