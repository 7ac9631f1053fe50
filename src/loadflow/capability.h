#pragma once

#include <optional>
#include <string>
#include <vector>

#include "circuit/load_flow.h"
#include "circuit/network.h"

/// Reactive limits of generators that hold a voltage.
namespace capability {

struct Range {
  double Qmin, Qmax;  ///< Mvar
};

enum class LimitMode {
  fixed,  ///< given in Mvar
  curve,  ///< currents and stability of a synchronous machine
  dfig,   ///< the range of a doubly-fed induction generator
};

/// A generator or slack bus with reactive limits. Its rated voltage is `Ubase`.
struct Capability {
  /// Throws when a capability curve lacks the rated power.
  Capability(Dipole& dipole, LimitMode mode);

  Dipole& d;
  std::string name;
  LimitMode mode;
  double sn;                  ///< rated apparent power, MVA
  double xd;                  ///< synchronous reactance, per unit of sn
  double efmax;               ///< largest field voltage, per unit
  double uel;                 ///< largest absorption at 1 per unit of voltage, per unit of sn
  double pmax;                ///< MW; 0 for none
  double qmax_fix, qmin_fix;  ///< Mvar
  SetPoint set_point;         ///< as the request gives it

  int limit = 0;  ///< 0 while it holds its voltage, +1 or -1 while held at its upper or lower limit
  double qlim = 0;  ///< output at which it is held, Mvar

  double v() const;                   ///< present voltage, per unit
  Range limits() const;               ///< at the present voltage and active power
  std::optional<double> efd() const;  ///< field voltage, per unit; absent when it can't be known
};

/// The generators with reactive limits, in the order of the network's components.
std::vector<Capability> collect(Network& network);

/// Load flow in which generators hold their voltage as long as their reactive limits let them.
void solve_load_flow(Network& network, const LoadFlow& inner);

}  // namespace capability
