#pragma once

#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "circuit/network.h"
#include "nodal/equations.h"
#include "nodal/search.h"

/// What a bus dipole takes from its node and feeds into it. Regulating equipment changes it between
/// two runs of a load flow.
struct Injection {
  Dipole* dipole;
  int node;
  std::optional<double> V;      ///< voltage that a generator holds, kV
  Complex generated, consumed;  ///< MVA, the same at every voltage
  /// MVA generated besides, at a voltage per unit of the nominal one.
  PowerLaw following;

  Complex supplied(double v) const { return generated - consumed + following.at(v); }
};

/// The load flow of a drawn network. It reads the network once, and then serves any number of runs
/// between which injections and ratios change. The network learns of the results when they are
/// written.
class LoadFlow {
 public:
  /// Nodes and branches of the network must be found, and its admittance matrix filled.
  LoadFlow(Network& network, std::unique_ptr<Method> method, const SearchOptions& options = {});

  /// Looks for the voltages at which the scheduled powers flow. False when it finds none.
  bool run();

  /// That the last run made.
  int corrections() const { return search_.corrections; }

  /// Voltage of a node after the last run that found any, at first that without load; per unit of
  /// the nominal one.
  double voltage(int node) const;

  /// The injection of regulating equipment, to be changed before any run; null for a dipole that
  /// stands on no node but the neutral.
  Injection* regulated(Dipole& dipole);

  /// The node that stands for a busbar: this one and all that closed switches join to it.
  int busbar(int node) const { return busbars_.empty() ? node : busbars_[node]; }

  /// The voltages that the slack and generators hold, by busbar, per unit of the nominal one.
  std::map<int, double> held_busbars() const;

  /// What the slack, or a generator that holds the voltage of the node, gives beyond what it is
  /// said to generate, MVA.
  Complex balance(int node) const;

  /// Takes over a branch that has changed, given its former stamp.
  void restamp(const Branch& branch, const Stamp& former);

  /// Gives the network and its dipoles the results of the last run, and its failure.
  void write_results();

  Network& network;

 private:
  /// A bus dipole that takes and gives what it is drawn with.
  struct Load {
    Dipole* dipole;
    int node;
  };
  /// The others on one node, in the order in which they are drawn.
  struct Supply {
    Complex loads;  ///< supplied by those, per unit
    std::vector<Injection*> injections;
    const Injection* leader = nullptr;  ///< balances the powers of the node: slack or generator
    bool regulated = false;             ///< its injections may change
  };

  void read_buses();
  void find_busbars();
  Injection& add_injection(Dipole& dipole, int node);
  void find_islands();
  /// Or needs no supply, such as what earths a star point.
  bool is_supplied(const Dipole& dipole, int node) const;
  void find_no_load_voltages();
  /// Magnitude without load, per unit of the nominal voltage.
  double no_load(int node) const {
    return std::abs(no_load_[node]) * network.Ubase / network.Un(node);
  }
  void set_up_equations();
  void fill_admittances();
  void schedule(int node, Supply& supply);
  void leave_one_leader(const std::vector<int>& nodes);
  void set_held_voltages();
  void start();
  bool solve();
  BusValues powers_of(const Injection& injection) const;
  const Injection* leader(int node) const;
  double held_voltage(int node) const;

  std::unique_ptr<Method> method_;
  SearchOptions options_;
  Equations equations_;
  std::vector<Load> loads_;
  std::deque<Injection> injections_;
  std::map<int, Supply> supplies_;                ///< by node
  std::vector<int> busbars_;                      ///< empty where at most one node holds a voltage
  std::vector<std::vector<int>> shared_busbars_;  ///< the nodes on which their generators stand
  std::vector<Complex> no_load_;   ///< voltage of each node without load, per unit of `Ubase`
  bool ratios_moved_ = false;      ///< since it was found
  std::vector<Complex> solution_;  ///< voltages of the last run but one that found any
  bool solved_ = false;            ///< by the last run
  Search search_;                  ///< of the last run
};
