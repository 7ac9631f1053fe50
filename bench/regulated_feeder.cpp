// The load flow of a distribution feeder that has every kind of regulating equipment, and how many
// solver runs the regulation takes.
#include <benchmark/benchmark.h>

#include "drawing.h"
#include "loadflow/newton_raphson.h"
#include "loadflow/regulation.h"
#include "request/request.h"

namespace {

// Elements meet wherever they name the same point, so the letters a to f are the main buses and N
// the common return of sources and loads. The small customers get numbers as names, which can't
// clash with the letters.
std::string feeder(int buses) {
  Drawing drawing;
  drawing.header("solve", "loadFlow").header("grid-voltage", "20000");
  const auto line = [&drawing](const std::string& from, const std::string& to) {
    drawing.add("Impedance", "<R_X>[0.5, 0.7]</R_X>", from, to);
  };
  drawing.add("SlackBus", "<V>20.2</V>", "grid", "N");
  drawing.add("Impedance", "<R_X>[0.03, 0.6]</R_X><tapMode>auto</tapMode><tapVset>1.02</tapVset>",
              "grid", "a");
  drawing.add("PQbus", "<Pload>9</Pload><Qload>5</Qload>", "a", "N");
  line("a", "b");
  drawing.add("PQbus", "<Pload>7</Pload><Qload>5.5</Qload>", "b", "N");
  drawing.add("PQbus",
              "<derType>capbank</derType><capMode>auto</capMode><capSteps>4</capSteps>"
              "<capQstep>0.8</capQstep>",
              "b", "N");
  drawing.add("PQbus", "<derType>motor</derType><imSn>1.5</imSn>", "b", "N");
  line("b", "c");
  drawing.add("PVbus", "<derType>statcom</derType><statQmax>1.5</statQmax>", "c", "N");
  line("c", "d");
  drawing.add("PVbus", "<V>20.4</V><Pgen>2</Pgen><qlimMode>curve</qlimMode><Sn>2.5</Sn>", "d", "N");
  line("a", "e");
  drawing.add("PVbus", "<V>20.3</V><Pgen>3</Pgen><derType>dfig</derType><dfSn>5</dfSn>", "e", "N");
  line("e", "f");
  drawing.add("PVbus", "<derType>svc</derType><statQmax>1</statQmax>", "f", "N");
  // Small customers on ten streets.
  for (int k = 0; k < buses; ++k) {
    // The first ten customers hang on the letters, 0 to 5 on a to f and 6 to 9 on a to d again.
    // Each later one hangs on the customer ten before it: 23 on 13, that on 3, and that on d. With
    // 1000 buses a street is therefore 100 sections long.
    const std::string from = k < 10 ? std::string(1, "abcdef"[k % 6]) : std::to_string(k - 10);
    drawing.add("Impedance", "<R_X>[0.01, 0.012]</R_X>", from, std::to_string(k));
    drawing.add("PQbus", "<Pload>0.002</Pload><Qload>0.0008</Qload>", std::to_string(k), "N");
  }
  return drawing.text();
}

void regulated_feeder(benchmark::State& state) {
  const Request request(feeder(static_cast<int>(state.range(0))));
  int runs = 0;
  for (auto _ : state) {
    // Solving writes its results into the network, so each pass needs a fresh one, built while the
    // clock stands still.
    state.PauseTiming();
    Network network;
    network.problemType = "loadFlow";
    network.networkNeutralPortId = extractNetworkNeutralPortId(request);
    network.Ubase = 20;
    create_network(network, request);
    network.getAdmittanceMatrix();
    // Set back in each pass, so that the counter shows the runs of the last solution and not their
    // sum over all passes.
    runs = 0;
    state.ResumeTiming();
    regulation::normalize(network);
    regulation::solve_load_flow(network,
                                [&runs, solver = newton_raphson::solver(1e-6)](Network& same) {
                                  // The wrapper counts each call that the regulation makes before
                                  // it passes the network on.
                                  ++runs;
                                  solver(same);
                                });
    if (!*network.converged) state.SkipWithError("not converged");
  }
  state.counters["solver runs"] = runs;
}
BENCHMARK(regulated_feeder)->Arg(10)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);

}  // namespace
