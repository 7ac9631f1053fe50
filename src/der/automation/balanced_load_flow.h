#pragma once

#include <cmath>
#include <optional>
#include <vector>

#include "der/automation/zones.h"
#include "der/feeder/loadflow3ph.h"

namespace der::flisr {

/// Load flows of what a configuration supplies, by backward/forward sweep. Nothing in the grid
/// tells the phases apart, so one of them stands for all. The grid must outlive it unchanged.
class BalancedLoadFlow {
 public:
  enum class Outcome { solved, meshed, exhausted, diverged };

  /// A node that has supply. Voltages are per unit, currents and impedances per unit of 1 kVA.
  struct Supplied {
    int node;
    std::optional<int> edge;  ///< that feeds it
    int upstream = 0;         ///< place of the node at its other end
    double step = 1;          ///< voltage over that of the upstream node, without load
    Complex z;
    Complex v;
    Complex i;  ///< drawn by the node and all that it feeds
  };

  explicit BalancedLoadFlow(const DistGrid& grid);

  /// `connected` tells which of the units take part, as far as they have supply.
  Outcome solve(const Configuration& closed, const std::vector<bool>& connected);

  /// The nodes with supply in the configuration solved last, each behind the one that feeds it; the
  /// network above the feeder is the first.
  const std::vector<Supplied>& supplied() const { return supplied_; }

  double ampere(Complex i) const { return std::abs(i) / (std::sqrt(3) * grid_.kv); }

 private:
  struct Link {
    int edge;
    std::optional<int> device;
  };
  struct Unit {
    Inverter inverter;
    int node;
    bool connected = false;
    Complex s;  ///< present set point, kVA
  };

  bool follow_edges(const Configuration& closed);
  Supplied behind(int place, int edge) const;
  void start();
  Outcome iterate(const loadflow3ph::Options& options);
  double draw_currents(double relax);
  double update_voltages();

  const DistGrid& grid_;
  std::vector<std::vector<Link>> links_;  // of each node
  std::vector<Complex> load_;             // kVA drawn at each node at any voltage
  std::vector<Complex> shunt_;            // and at nominal voltage
  std::vector<Unit> units_;

  std::vector<Supplied> supplied_;
  std::vector<std::optional<int>> place_;  // of each node among them
};

}  // namespace der::flisr
