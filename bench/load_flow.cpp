// Whole load flows of meshed and radial networks of growing size, beside what their linear systems
// alone take: "times" is how often these fit into a run. It should stay below 2.
#include <benchmark/benchmark.h>

#include <cmath>

#include "base/block_solver.h"
#include "drawing.h"
#include "loadflow/regulation.h"
#include "nodal/fast_decoupled.h"
#include "nodal/gauss_seidel.h"
#include "nodal/newton_raphson.h"
#include "request/request.h"
#include "server/solve.h"

namespace {

using Data = std::initializer_list<std::pair<const char*, double>>;

// Numbers become text with six decimals, so {"V", 102} is written as 102.000000. The result can be
// joined with further data by +, as the drawings below do.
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
  // Rounded down to a full square: 1000 buses become 31 * 31 = 961, and 100,000 become 99,856.
  const int side = static_cast<int>(std::sqrt(buses));
  const auto point = [](int x, int y) { return std::to_string(x) + "," + std::to_string(y); };
  for (int k = 0; k < side * side; ++k) {
    const int x = k % side, y = k / side;
    // Ten buses in a row draw 2 * (3 + 4 + 5 + 6 + 7) = 50, just what the one generator among them
    // feeds in. The slack bus has little more than the losses to cover; other loads need another
    // Pgen to keep this balance.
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
    // Two of five points get a line to the next row: x = 0, 1, 5, 6 in row 0 and x = 3, 4, 8, 9 in
    // row 1. With nearly one line per point along the rows, this makes the 1.4 lines for each bus,
    // and the rows stay joined.
    if (y + 1 < side && (x + 2 * y) % 5 < 2) {
      drawing.add("Impedance", line, point(x, y), point(x, y + 1));
    }
  }
  return drawing.text();
}

// Feeders of 50 points each, every tenth of which has a branch line.
std::string feeders(int buses) {
  Drawing drawing;
  drawing.header("solve", "loadFlow").header("grid-voltage", "20000");
  drawing.add("SlackBus", elements({{"V", 20.4}}), "0", "N");
  for (int k = 1; k < buses; ++k) {
    // Points 1, 51, 101 start at the slack bus. Point 10 hangs from 5, so 6 to 9 become a side
    // branch and the main line goes on from 5 to 10, 11 and so forth.
    const int before = k % 50 == 1 ? 0 : k % 10 == 0 ? k - 5 : k - 1;
    drawing.add("Impedance", impedance(0.02, 0.03), std::to_string(before), std::to_string(k));
    drawing.add("PQbus", elements({{"Pload", 0.1 + 0.01 * (k % 7)}, {"Qload", 0.03}}),
                std::to_string(k), "N");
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
    // The whole line has 8 + j10 ohms and a load of 12 + j5 whatever the number of points, so the
    // equipment meets much the same voltages at either size.
    drawing.add("Impedance", impedance(8.0 / points, 10.0 / points), std::to_string(k), next);
    drawing.add("PQbus", elements({{"Pload", 12.0 / points}, {"Qload", 5.0 / points}}), next, "N");
  }
  // `place` is a fraction of the line: 0.7 of 100 points is point 70, and 1 is the last one. Above
  // 1 it would name a point that no line reaches.
  const auto add = [&](const char* type, const char* equipment, const Data& data, double place) {
    drawing.add(type, element("derType", equipment) + automatic + elements(data),
                std::to_string(static_cast<int>(place * points)), "N");
  };
  // Drawn without add(), since it has no derType and its reactive power is held within fixed
  // limits.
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
  // The order matters: the neutral and the base voltage (20000 V in the header gives 20) are set
  // before the elements are made, and the matrix comes last, once normalize has been over them.
  // LinearSystems reads that matrix.
  explicit Drawn(const std::string& text) {
    const Request request(text);
    networkNeutralPortId = extractNetworkNeutralPortId(request);
    Ubase = request.header("grid-voltage").number().value() / 1000;
    create_network(*this, request);
    regulation::normalize(*this);
    getAdmittanceMatrix();
  }
};

/// The linear systems of a load flow, for voltages of 1 per unit.
class LinearSystems {
 public:
  explicit LinearSystems(const Network& network) : Y_(network.admittanceMatrixPU()) {
    for (int column = 0; column < Y_.size(); ++column) {
      for (int k = Y_.starts[column]; k < Y_.starts[column + 1]; ++k) {
        // For y = g + jb the block holds -b, g, -g, -b: how active and reactive power change with
        // angle and voltage when all voltages are 1 and no power flows. An entry 2 - j5 beside the
        // diagonal gives 5, 2, -2, 5, and on the diagonal 6, 2, -2, 6.
        const Complex y = Y_.values[k];
        const double own = Y_.rows[k] == column ? 1 : 0;  // keeps the neutral's block regular
        blocks_.push_back({own - y.imag(), y.real(), -y.real(), own - y.imag()});
      }
    }
  }

  const SparseMatrix<Complex>& pattern() const { return Y_; }

  // The solver must have been made from pattern(), because the blocks lie in the order of that
  // matrix's entries. The caller decides whether making it counts: first_run times it, next_run
  // does not.
  void solve(BlockSolver& solver, int times) const {
    for (int k = 0; k < times; ++k) {
      std::vector<Pair> right_side(Y_.size(), Pair{1, 1});
      solver.solve(blocks_, right_side);
    }
  }

 private:
  SparseMatrix<Complex> Y_;
  std::vector<Block> blocks_;
};

/// Processor time, which other programs on the machine disturb least.
class Stopwatch {
 public:
  template <class Work>
  void add(Work work) {
    const std::clock_t start = std::clock();
    work();
    ticks_ += std::clock() - start;
  }
  double ticks() const { return static_cast<double>(ticks_); }

 private:
  std::clock_t ticks_ = 0;
};

using Factory = std::unique_ptr<Method> (*)();

// From the drawn network to the results of its elements.
void first_run(benchmark::State& state, std::string (*draw)(int), Factory method) {
  Drawn network(draw(static_cast<int>(state.range(0))));
  const LinearSystems systems(network);
  Stopwatch whole, linear;
  for (auto _ : state) {
    whole.add([&] {
      // A new flow and a new method for each round, which is why a factory is passed in: the flow
      // takes the method over as a unique_ptr.
      LoadFlow flow(network, method());
      flow.run();
      flow.write_results();
    });
    state.PauseTiming();
    // The solver is made inside the measured work because the flow above also starts from nothing.
    // It solves as often as the run just finished had iterations, so this has to follow the run.
    linear.add([&] {
      BlockSolver solver(systems.pattern());
      systems.solve(solver, network.iterations);
    });
    state.ResumeTiming();
  }
  state.counters["iterations"] = network.iterations;
  // Both sums cover the same rounds and the unit of the ticks cancels out: 150 ticks against 100
  // give 1.5.
  state.counters["times"] = whole.ticks() / linear.ticks();
}

// As regulating equipment needs it, which has changed the power of a bus.
void next_run(benchmark::State& state, std::string (*draw)(int), Factory method) {
  Drawn network(draw(static_cast<int>(state.range(0))));
  const LinearSystems systems(network);
  BlockSolver solver(systems.pattern());
  LoadFlow flow(network, method());
  // Relies on the drawing ending with a bus: feeders() adds a point's load after its line, and the
  // last corner of mesh() has no further lines.
  Injection& load = *flow.regulated(*network.networkComponents.back());
  flow.run();
  Stopwatch whole, linear;
  for (auto _ : state) {
    // The drawn load gives way to 0, then 0.5, then 0 again, so each run finds a power that
    // differs from the last.
    load.consumed = load.consumed == 0.0 ? 0.5 : 0;
    whole.add([&] { flow.run(); });
    state.PauseTiming();
    linear.add([&] { systems.solve(solver, flow.corrections()); });
    state.ResumeTiming();
  }
  state.counters["iterations"] = flow.corrections();
  state.counters["times"] = whole.ticks() / linear.ticks();
}

void regulated_feeder(benchmark::State& state) {
  const std::string text = feeder(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    // Solving moves the taps and steps of the network, so each round needs a fresh one, drawn
    // while the clock stands still.
    state.PauseTiming();
    Drawn network(text);
    state.ResumeTiming();
    regulation::solve_load_flow(network, newton_raphson::method());
    if (!*network.converged) state.SkipWithError(network.errorMessage.c_str());
  }
}

// Transformers side by side, each of which has to step.
void tap_changers(benchmark::State& state) {
  Drawing drawing;
  drawing.header("solve", "loadFlow").header("grid-voltage", "20000");
  // A source at 19 of 20 kV leaves the voltages low enough to make the taps move. The loads run
  // from 0 to 2.9, so the transformers do not all start from the same voltage.
  drawing.add("SlackBus", elements({{"V", 19}}), "0", "N");
  for (int k = 1; k <= state.range(0); ++k) {
    drawing.add("Impedance", impedance(0.1, 2) + element("tapMode", "auto"), "0",
                std::to_string(k));
    drawing.add("PQbus", elements({{"Pload", 0.1 * (k % 30)}}), std::to_string(k), "N");
  }
  for (auto _ : state) {
    state.PauseTiming();
    Drawn network(drawing.text());
    state.ResumeTiming();
    regulation::solve_load_flow(network, newton_raphson::method());
  }
}

// The whole way from the text of a request to the text of its answer.
void request_to_answer(benchmark::State& state) {
  const std::string text = mesh(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    if (!*solve(text).network->converged) state.SkipWithError("not converged");
  }
}

void sizes(benchmark::internal::Benchmark* measurement) {
  measurement->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(first_run, radial, feeders, newton_raphson::method)->Apply(sizes);
BENCHMARK_CAPTURE(next_run, radial, feeders, newton_raphson::method)->Apply(sizes);
BENCHMARK_CAPTURE(first_run, meshed, mesh, newton_raphson::method)->Apply(sizes);
BENCHMARK_CAPTURE(next_run, meshed, mesh, newton_raphson::method)->Apply(sizes);
// The fast decoupled method counts on reactances well above resistances. mesh() has 0.1 against 2
// to 5, feeders() 0.02 against 0.03.
BENCHMARK_CAPTURE(first_run, fast_decoupled, mesh, fast_decoupled::method)->Apply(sizes);
BENCHMARK_CAPTURE(next_run, fast_decoupled, mesh, fast_decoupled::method)->Apply(sizes);
// Gauss-Seidel needs more iterations the larger the network, so it is measured on ten buses and
// not with sizes().
BENCHMARK_CAPTURE(first_run, gauss_seidel, feeders, gauss_seidel::method)
    ->Arg(10)
    ->Unit(benchmark::kMillisecond);
BENCHMARK(request_to_answer)->Apply(sizes);
BENCHMARK(regulated_feeder)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);
BENCHMARK(tap_changers)->Arg(100)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

}  // namespace
