#include <benchmark/benchmark.h>

#include "platform/memory.h"

// Measured as the server runs: with the memory of earlier calculations at hand.
int main(int argc, char** argv) {
  memory::keep();
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
