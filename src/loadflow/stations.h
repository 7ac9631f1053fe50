#pragma once

#include <functional>
#include <vector>

#include "loadflow/capability.h"
#include "loadflow/limits.h"
#include "loadflow/load_flow.h"

namespace capability {

/// The generators that hold the voltage of one busbar together, some of them with limits. The first
/// drawn says which voltage, and gives what the others are not asked to give; where it reaches its
/// limit, the next helps.
class Station : public LimitedRegulator {
 public:
  Station(LoadFlow& flow, const std::vector<Capability*>& generators);

  /// Puts the generators into the load flow as the limit of the station requires.
  void configure();
  /// Reads the last load flow. False when the limits have moved away from the outputs that are held
  /// at them; with `closing`, only when the outputs exceed them.
  bool read(bool closing);
  /// Shares the output among the generators. True when the load flow doesn't know of it yet: other
  /// currents in the busbar, or another generator that holds its voltage.
  bool share();

 private:
  struct Member {
    Capability* generator;
    Injection* injection;
    double Qgen;  ///< that the request asks for, Mvar

    ReactiveRange limits(double v) const {
      return generator->limits(v, injection->generated.real());
    }
  };

  void see(double v);

  LoadFlow* flow_;
  int node_;         ///< of the generator drawn first
  double vset_ = 0;  ///< kV
  std::vector<Member> members_;
};

/// All generators of a load flow that have limits.
class Generators {
 public:
  explicit Generators(LoadFlow& flow);

  std::vector<LimitedRegulator*> regulators();
  /// A load flow in which those held at a limit follow it.
  bool run(const std::function<bool()>& inner);
  /// Shares the outputs of the last load flow among the generators of each busbar; before the
  /// results are written.
  void share();
  /// Writes and warns; after the results are written.
  void report();

 private:
  LoadFlow& flow_;
  std::vector<Capability> generators_;  ///< in the order of the network's components
  std::vector<Station> stations_;
};

}  // namespace capability
