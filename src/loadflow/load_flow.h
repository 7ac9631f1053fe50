#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "circuit/network.h"
#include "loadflow/equations.h"
#include "loadflow/method.h"

/// What a bus dipole takes from its node and feeds into it. Regulating equipment changes it between
/// two runs of a load flow.
struct Injection {
  Dipole* dipole;
  int node;
  std::optional<double> V;      ///< voltage that a generator holds, kV
  Complex generated, consumed;  ///< MVA, the same at every voltage
  /// MVA generated besides, at a voltage per unit of `Ubase`.
  PowerLaw following;

  Complex supplied(double v) const { return generated - consumed + following.at(v); }
};

struct LoadFlowOptions {
  /// Largest power mismatch, per unit of `Sbase`, or of the largest power in a smaller network.
  double precision = 1e-6;
  std::optional<int> max_corrections;  ///< the method's own number when absent
};

/// The load flow of a drawn network. It reads the network once, and then serves any number of runs
/// between which injections and ratios change. The network learns of the results when they are
/// written.
class LoadFlow {
 public:
  struct Options {
    double precision = 1e-6;             ///< largest power mismatch, per unit of `Sbase`
    std::optional<int> max_corrections;  ///< the method's own number when absent
  };

  /// Nodes and branches of the network must be found, and its admittance matrix filled.
  LoadFlow(Network& network, std::unique_ptr<Method> method, const LoadFlowOptions& options = {});

  /// Looks for the voltages at which the scheduled powers flow. False when it finds none.
  bool run();

  /// That the last run made.
  int corrections() const { return corrections_; }

  /// Voltage of a node after the last run that found any, at first that without load; per unit of
  /// `Ubase`.
  double voltage(int node) const;

  /// The injection of regulating equipment, to be changed before any run; null for a dipole that
  /// stands on no node but the neutral.
  Injection* regulated(const Dipole& dipole);

  /// What the slack, or a generator that holds the voltage of the node, gives beyond what it is
  /// said to generate, MVA.
  Complex balance(int node) const;

  /// Takes over a branch that has changed, given its former stamp.
  void restamp(const Branch& branch, const Stamp& former);

  /// Gives the network and its dipoles the results of the last run, and its failure.
  void write_results();

  Network& network;

 private:
  void read_injections();
  void find_no_load_voltages();
  void read_admittances();
  void schedule(int node);
  void start(const std::vector<Complex>& voltages);
  bool solve();
  bool fail(std::string message);
  bool is_balanced() const;
  bool has_collapsed() const;
  BusValues results_of(const Injection& injection) const;

  std::unique_ptr<Method> method_;
  LoadFlowOptions options_;
  Equations equations_;
  std::vector<Complex> no_load_;       ///< voltage of each node without load, per unit of `Ubase`
  std::vector<Injection> injections_;  ///< node by node
  std::vector<int> starts_;            ///< where those of each node begin
  std::vector<const Injection*> leader_;  ///< which one balances the powers of its node, if any
  std::set<int> regulated_;               ///< nodes whose injections may change
  std::vector<Complex> solution_;         ///< voltages of the last run that found any
  std::vector<double> rounding_;          ///< mismatch of each node that rounding may cause
  int corrections_ = 0;
  std::string failure_;
};
