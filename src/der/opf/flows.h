#pragma once

#include <utility>
#include <vector>

#include "der/opf/laterals.h"
#include "der/opf/programme.h"

namespace der::opf {

/// What flows in the lines when the units behind them are known, with losses at given voltages; and
/// what each unit is worth at the source. Points are those of the programme.
class Flows {
 public:
  /// Refers to all of them.
  Flows(const Programme& programme, const Voltages& v, const Laterals& laterals);

  /// Finds powers, currents and voltages of a point, and what it exchanges at the source.
  void complete(Series& x);

  /// What the source delivers less for each MW that a bus gets at the last point, MW.
  double worth(int bus, int step) const { return marginals_[bus][step].p; }

  /// Lets each inverter in turn supply the reactive power that saves most losses, within its
  /// rating.
  void share_reactive_power(Series& x) const;

  /// A voltage beyond its limits, and by how much it has to change at least and may at most, kV²;
  /// a little more than that, since other units move, too.
  struct Excess {
    int bus, step;
    double least, most;
  };
  std::vector<Excess> excesses(const Series& x) const;
  bool keep_voltages(const Series& x) const { return excesses(x).empty(); }

  /// By how much a MW supplied to a bus raises the squared voltage of another, kV².
  double raised(int bus, int supplied) const;

 private:
  /// What the source delivers more for each MW and Mvar that a bus draws more, MW.
  struct Marginal {
    double p = 1;
    double q = 0;
  };

  void complete(int step, Series& x);
  void follow_branch(std::size_t k, int step, Series& x);
  void share_reactive_power(int bus, const UnitColumns& unit, std::size_t step, Series& x) const;

  const Programme& programme_;
  const Voltages& v_;
  const Laterals& laterals_;
  const std::vector<std::pair<int, const UnitColumns*>> units_;
  std::vector<std::vector<Marginal>> marginals_;  // by bus and step
  std::vector<int> feeding_;                      // the branch before each bus; -1 at the source
};

}  // namespace der::opf
