#include "der/opf/replay.h"

#include <cmath>

#include "der/feeder/loadflow3ph.h"

namespace der::opf {

Replay replay(const OPFProblem& problem, const OPFResult& schedule) {
  Feeder feeder = problem.feeder;
  feeder.v_source_pu = problem.v_source;
  feeder.ders.clear();
  const FeederTree tree(feeder);
  constexpr double unlimited = 1e9;  // kVA
  std::vector<const OPFResult::Unit*> units;
  const auto connect = [&](const auto& records, const auto& schedules) {
    for (std::size_t k = 0; k < schedules.size(); ++k) {
      const std::string& bus = records[k].bus;
      units.push_back(&schedules[k]);
      feeder.ders.push_back({.bus = bus,
                             .s_kva = unlimited,
                             .phases = letters_of(tree.phases[*feeder.buses.place(bus)]),
                             .control = {.mode = "q"}});
    }
  };
  connect(problem.renewables, schedule.renewables);
  connect(problem.gensets, schedule.gensets);
  connect(problem.storages, schedule.storages);
  connect(schedule.surpluses, schedule.surpluses);

  loadflow3ph::Sweep sweep(feeder);
  Replay found;
  for (std::size_t step = 0; step < problem.load_profile.size(); ++step) {
    for (std::size_t k = 0; k < units.size(); ++k) {
      sweep.set_power(k, units[k]->p[step]);
      sweep.set_reactive_power(k, units[k]->q[step]);
    }
    const LoadFlowResult result = sweep.solve({.load_scale = problem.load_profile[step]});
    found.loss_kw.push_back(result.converged ? result.losses().real() : NAN);
    found.v_min.push_back(result.converged ? result.v_min().value : NAN);
    found.v_max.push_back(result.converged ? result.v_max().value : NAN);
  }
  return found;
}

}  // namespace der::opf
