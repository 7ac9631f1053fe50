#include "loadflow/regulation.h"

#include "loadflow/capability.h"
#include "loadflow/compensation.h"
#include "loadflow/tapchanger.h"
#include "machines/dfig.h"
#include "machines/induction.h"

namespace regulation {

namespace {

using Loop = std::function<void(Network&, const LoadFlow& inner)>;

// The loop around a load flow. Only the last run inside a loop counts, so each run drops the
// warnings that have come up since the loop began.
LoadFlow around(const Loop& loop, const LoadFlow& inner) {
  return [loop, inner](Network& network) {
    const std::size_t before = network.warnings.size();
    loop(network, [&inner, before](Network& same) {
      same.warnings.resize(before);
      inner(same);
    });
  };
}

}  // namespace

void normalize(Network& network, bool moves_taps) {
  compensation::normalize(network);
  tapchanger::normalize(network, moves_taps);
  induction::normalize(network);
  dfig::normalize(network);
}

void solve_load_flow(Network& network, const LoadFlow& solver) {
  compensation::VarRegulation devices(network);
  const Loop compensate = [&devices](Network& same, const LoadFlow& inner) {
    compensation::solve_load_flow(same, devices, inner);
  };
  LoadFlow load_flow = around(compensate, solver);
  load_flow = around(induction::solve_load_flow, load_flow);
  load_flow = around(capability::solve_load_flow, load_flow);
  load_flow = around(tapchanger::solve_load_flow, load_flow);
  load_flow(network);
  dfig::annotate(network);
}

}  // namespace regulation
