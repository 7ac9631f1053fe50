#pragma once

#include <utility>
#include <vector>

#include "der/feeder/feeder_tree.h"
#include "der/milp/model.h"
#include "der/opf/branches.h"
#include "der/opf/units.h"

namespace der::opf {

/// The squared voltage between phases, kV², of each bus at each step.
using Voltages = std::vector<Series>;

/// What the loads of a bus feed in and nobody uses, MW.
struct SurplusColumns {
  int bus;
  Indices unused;
};

class Laterals;

/// Refuses a problem with more powers, voltages and currents than can be planned. They would take
/// gigabytes.
void require_size(double columns, double most);

/// The schedule of a feeder as a linear programme in MW, Mvar, kV² and ohm, after the branch flow
/// model of Baran and Wu. What it lacks is that the squared currents follow the powers. It refers
/// to the problem, which must outlive it.
struct Programme {
  explicit Programme(const OPFProblem& problem);

  /// The programme whose losses are those at these voltages. Columns and rows are always the same.
  milp::Model model_at(const Voltages& v, const Laterals& flows) const;

  /// All units with the buses that they supply.
  std::vector<std::pair<int, const UnitColumns*>> supplies() const;

  /// What a column of L counts in at these voltages, MVA²/kV² of squared current.
  Series currents(const Series& v) const;

  /// What the loads of a bus draw in a step, MW and Mvar.
  Complex load(int bus, int step) const {
    return scaled_load[bus] * problem.load_profile[step] + fixed_load[bus];
  }

  const OPFProblem& problem;
  FeederTree tree;
  Steps steps;
  double kv;                                     ///< nominal voltage between phases
  double v_min, v_max;                           ///< limits of squared voltages, kV²
  double square;                                 ///< the squared power that L counts in, MVA²
  std::vector<Complex> scaled_load, fixed_load;  ///< by bus; the load profile acts on the former
  // The lines, each behind the one that feeds it.
  std::vector<Branch> branches;  ///< that lead to units or have a limit
  std::vector<Branch> laterals;  ///< the others, see Laterals

  milp::Model model{"opf"};  ///< all columns, and the rows of which none depends on voltages
  // Columns by branch, or by bus, and step.
  std::vector<Indices> P, Q;  ///< entering the branch at the side of the source
  std::vector<Indices> L;     ///< (P² + Q²) / square
  std::vector<Indices> V;     ///< squared voltage between phases; none behind laterals
  std::vector<UnitColumns> renewables;
  std::vector<GensetColumns> gensets;
  std::vector<StorageColumns> storages;
  std::vector<SurplusColumns> surpluses;  ///< of the buses that have one at some step
  /// F for each kWh of them that stays unused, so that using it always pays; no part of the cost.
  double surplus_charge = 0;
  /// Where energy has one price, what is exported counts as a negative import.
  Indices import, exported, q_source;
  Indices dir;  ///< 1 where the feeder may import, 0 where it may export; empty without exports

 private:
  void add_up_loads();
  void find_laterals(const std::vector<Branch>& all);
  Series surplus(int bus) const;
  void add_network_columns();
  void add_units();
  void add_exchange();
  void add_surpluses();
  void add_line_limits();
  void add_balances(milp::Model& whole, const Voltages& v, const Laterals& flows) const;
  void add_voltages(milp::Model& whole, const Voltages& v, const Laterals& flows) const;
};

}  // namespace der::opf
