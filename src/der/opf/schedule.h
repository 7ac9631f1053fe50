#pragma once

#include "der/milp/budget.h"
#include "der/milp/model.h"
#include "der/opf/programme.h"

namespace der::opf {

/// A point of the programme with what it costs and loses.
struct Schedule {
  milp::Solution solution;
  Voltages v;
  double cost = 0;        ///< F, without what losses are charged besides their energy
  Series loss_linear;     ///< kW in each step, as the programme counts them
  Series loss_quadratic;  ///< kW, from the powers and voltages of the schedule
  double loss_error = 0;  ///< largest relative difference between the two
  int solves = 0;         ///< how many programmes it took
};

/// The least-cost schedule, or the one with the best losses that was found in time. Throws an
/// InfeasibleError when there is none.
Schedule find_schedule(const Programme& programme, const OPFOptions& options,
                       const milp::Budget& budget);

}  // namespace der::opf
