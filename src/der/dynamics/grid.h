#pragma once

#include <functional>
#include <string>

#include "der/dynamics/device.h"

namespace der::rms {

/// The network upstream: a voltage behind an impedance that no load moves.
struct Grid {
  using Profile = std::function<double(double t)>;

  int bus = 0;
  Complex zth = 0;  ///< per unit of the network's base; with 0 it holds the voltage of its bus
  double v_set = 1;
  double s_mva = 100;
  std::string name = "Grid";
  Profile v_profile = {};  ///< multiplies the voltage
  Profile f_profile = {};  ///< frequency

  // Found by `init`.
  double e0 = 1;  ///< magnitude and angle of the voltage behind the impedance
  double th0 = 0;

  Scale scale = {};

  using State = std::array<double, 1>;  ///< how far it has turned since the start
  static constexpr std::string_view names[] = {"P", "Q", "I", "f"};
  static constexpr Role role() { return Role::slack; }

  Complex z() const { return zth; }
  double f(double t) const { return f_profile ? f_profile(t) : 1; }

  State init(Complex V, Complex S);
  Drive drive(const State& x, double t) const;
  State deriv(const State& x, const Terminal& at, double t) const;
  std::array<double, std::size(names)> outputs(const State& x, const Terminal& at, double t) const;
};

}  // namespace der::rms
