#pragma once

#include <vector>

#include "der/feeder/feeder_tree.h"
#include "der/milp/model.h"
#include "der/opf/branches.h"
#include "der/opf/units.h"

namespace der::opf {

/// What the loads of a bus feed in and nobody uses, MW.
struct SurplusColumns {
  int bus;
  Indices unused;
};

/// The schedule of a feeder as a linear programme in MW, Mvar, kV² and ohm, after the branch flow
/// model of Baran and Wu. What it lacks is that the squared currents follow the powers. It refers
/// to the problem, which must outlive it.
struct Programme {
  explicit Programme(const OPFProblem& problem);

  /// What the loads of a bus draw in a step, MW and Mvar.
  Complex load(int bus, int step) const {
    return scaled_load[bus] * problem.load_profile[step] + fixed_load[bus];
  }

  const OPFProblem& problem;
  FeederTree tree;
  std::vector<Branch> branches;
  Steps steps;
  double kv;                                     ///< nominal voltage between phases
  std::vector<Complex> scaled_load, fixed_load;  ///< by bus; the load profile acts on the former
  std::vector<double> s_max;  ///< MVA that may flow to each bus and those behind it, roughly

  milp::Model model{"opf"};
  // Columns by branch, or by bus, and step.
  std::vector<Indices> P, Q;  ///< entering the branch at the side of the source
  std::vector<Indices> L;     ///< squared current, MVA²/kV²: r times it is the loss
  std::vector<Indices> V;     ///< squared voltage between phases
  std::vector<UnitColumns> renewables;
  std::vector<GensetColumns> gensets;
  std::vector<StorageColumns> storages;
  std::vector<SurplusColumns> surpluses;  ///< of the buses that have one at some step
  /// F for each kWh of them that stays unused, so that using it always pays; no part of the cost.
  double surplus_charge = 0;
  Indices import, exported, q_source;
  Indices dir;  ///< 1 where the feeder may import, 0 where it may export; empty without exports

 private:
  void add_up_loads();
  void add_network_columns();
  void add_units();
  void add_exchange();
  void add_surpluses();
  void add_balances();
  void add_voltages();
  void add_line_limits();
};

}  // namespace der::opf
