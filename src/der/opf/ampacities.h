#pragma once

#include <vector>

#include "der/opf/programme.h"

namespace der::opf {

/// Keeps the currents of lines to what they may be, wherever a schedule can. Few lines are ever
/// near that, so only those are limited that a schedule has overloaded.
class Ampacities {
 public:
  /// Refers to the programme.
  explicit Ampacities(const Programme& programme) : programme_(programme) {}

  /// Limits the lines that a schedule overloads although its units could relieve them. False when
  /// there are no new ones, and each limit that was kept at the voltages before is kept at those of
  /// the schedule.
  bool limit_overloaded(const Series& x, const Voltages& v, const Voltages& before);

  /// Adds the limits to a programme with the losses at these voltages. What is above them costs
  /// more than energy.
  void add_to(milp::Model& model, const Voltages& v) const;

  /// The same for the active power alone, where a line goes on carrying the reactive power that it
  /// did.
  struct Active {
    std::size_t branch;
    Series drawn;  ///< MW that would enter it at each step if no unit behind it supplied any
    Series most;   ///< MW, either way
  };
  std::vector<Active> active_limits(const Voltages& v) const;

  /// Takes over what a schedule makes limited lines carry.
  void follow(const Series& x);

 private:
  /// What enters a branch at each step.
  struct Flow {
    Series least;     ///< MVA, whatever the units behind it do
    Series drawn;     ///< MW, without their supply
    Series reactive;  ///< Mvar
  };
  struct Limited {
    std::size_t branch;
    Flow flow;
  };

  Series most(const Limited& line, const Voltages& v) const;
  std::vector<Flow> flows(const Series& x) const;

  const Programme& programme_;
  std::vector<Limited> limited_;
};

}  // namespace der::opf
