#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/complex.h"

class Dipole;

/// One terminal of a dipole.
class Port {
 public:
  explicit Port(Dipole& dipole);
  Port(const Port&) = delete;
  Port& operator=(const Port&) = delete;

 private:
  // What a search for nodes reads lies together.
  friend class Network;
  Dipole* owner_;
  int seat_;           ///< in the network's wiring
  int junction_ = -1;  ///< index of the junction, as the last search for nodes left it

 public:
  std::optional<int> numNode;  ///< absent while the junction is no node; 0 is the neutral
  std::int64_t Id = 0;
  std::int64_t ownerId = 0;
  std::vector<std::int64_t> IdConnectedPorts;  ///< as the request lists them; joins nothing itself
  Complex V;     ///< potential in volts, written by the linear solution
  int sign = 0;  ///< -1 and +1 on the terminals of a source

  Dipole& owner() const { return *owner_; }

  /// Joins the junctions of the two terminals, which belong to one network.
  void connect(Port& other);

  /// Leaves the junction, which stays joined without this terminal.
  void disconnect();

  bool isConnectedToPort(const Port& port) const;

  /// The other terminals of the junction.
  std::vector<Port*> connectedPorts() const;
};
