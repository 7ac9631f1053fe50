#pragma once

#include <memory>
#include <vector>

#include "der/feeder/feeder_tree.h"
#include "der/feeder/inverter.h"
#include "der/feeder/load_current.h"
#include "der/feeder/result.h"

/// The unbalanced three-phase load flow of a feeder by backward/forward sweep: currents are added
/// up from the ends of the feeder to its source, voltages follow from the source to the ends, until
/// neither they nor the set points of the inverters move. It suits radial feeders of high R/X, on
/// which the methods of transmission networks fail.
namespace der::loadflow3ph {

struct Options {
  double tol = 1e-8;      ///< largest change of a voltage, pu; ten times that for the set points
  int max_iter = 200;     ///< before it slows down
  double relax = 0.6;     ///< share of the way to its new set point that an inverter goes at a time
  double load_scale = 1;  ///< multiplies the power of every load
};

/// Shortens the steps of the inverters for the next attempt at a load flow in which they swing.
/// False when they are as short as they get.
bool slow_down(Options& options);

/// A feeder made ready for many load flows. The feeder must outlive it unchanged; what differs from
/// one load flow to the next are the options and what the members below change. They count in the
/// feeder's lists and leave the feeder as it is.
class Sweep {
 public:
  /// Throws a LoadFlowError for a feeder that is no tree, and a KeyError or ValueError for a load
  /// or a unit that does not fit to it.
  explicit Sweep(const Feeder& feeder);

  /// Starts from the voltages of the load flow before, if that converged. Throws a LoadFlowError
  /// when the voltages grow beyond all bounds. A load flow that does not converge is a result.
  LoadFlowResult solve(const Options& options = {});

  std::vector<Inverter> inverters;  ///< of the units, in their order

  /// Voltage of the source, pu.
  void set_source(double v_pu);
  /// Puts another transformer in the place of the one between the same buses.
  void replace_transformer(const Transformer& data);
  /// Draws that many times a load's power, besides the load factor.
  void scale_load(std::size_t load, double factor) { loads_[load_places_[load]].factor = factor; }
  /// What a load draws at nominal voltage, kVA, shared equally among the phases that it names.
  void set_load(std::size_t load, Complex kva);

 private:
  struct PlacedLoad {
    int bus;
    LoadModel model;
    bool follows_load_factor;
    double factor = 1;

    double scale(const Options& options) const {
      return follows_load_factor ? factor * options.load_scale : factor;
    }
  };
  struct PlacedUnit {
    int bus;
    PhaseMask mask;
    int phases;
  };
  enum class Outcome { converged, exhausted, diverged };

  void place_buses();
  void place_feeding_branch(std::size_t k);
  void set_transformer(std::size_t k, const Transformer& data);
  void set_branch(std::size_t k, const PhaseMatrix& z, double step_down);
  void place_shunts();
  PhaseMatrix half_shunt(std::size_t k) const;
  void place_loads();
  void place_units();

  void start();
  PhaseVector through_branch(std::size_t k) const;
  Outcome iterate(const Options& options);
  void draw_load_currents(const Options& options);
  double draw_unit_currents(double relax);
  void collect_currents();
  double update_voltages();
  bool is_finite_state() const;

  LoadFlowResult result(const Options& options) const;
  void report_buses(LoadFlowResult& result) const;
  void report_branches(LoadFlowResult& result) const;

  const Feeder& feeder_;
  FeederTree tree_;
  std::shared_ptr<const FeederNames> names_;
  std::vector<int> place_;  // of each bus in the lists below

  // The tree in flat lists: the source first, each bus behind the one that feeds it.
  std::vector<int> upstream_;
  std::vector<double> step_down_;             // secondary over primary voltage, 1 for a line
  std::vector<std::array<double, 3>> reach_;  // the same, 0 on the phases that the bus lacks
  std::vector<PhaseMatrix> z_;  // of the feeding branch or the source; absent phases have no rows
  std::vector<double> v_nom_;
  std::vector<PhaseMatrix> shunt_;  // empty when no line has capacitance
  PhaseVector v_source_;

  std::vector<PlacedLoad> loads_;         // by bus
  std::vector<std::size_t> load_places_;  // of the feeder's loads among them
  std::vector<PlacedUnit> units_;         // in the order of the feeder

  // The state of the running load flow, and of the last one.
  bool has_converged_ = false;
  std::vector<PhaseVector> V_;
  std::vector<PhaseVector> I_;      // drawn at each bus and behind it; for the source the total
  std::vector<Complex> setpoints_;  // kVA
  int iterations_ = 0;
};

inline LoadFlowResult solve(const Feeder& feeder, const Options& options = {}) {
  return Sweep(feeder).solve(options);
}

}  // namespace der::loadflow3ph
