#pragma once

#include <span>

#include "der/dynamics/current_limit.h"
#include "der/dynamics/devices.h"
#include "der/dynamics/linear_network.h"
#include "der/dynamics/network.h"
#include "der/dynamics/power_flow.h"
#include "der/dynamics/recording.h"

namespace der::rms {

/// The devices and the network between them. The states of all devices stand in one list, and the
/// network follows from them at every moment.
class System {
 public:
  /// Ties the devices to the network's base.
  System(Devices& devices, const RNetwork& net);

  /// The states of the devices at their operating point.
  std::vector<double> init(Devices& devices, const OperatingPoint& point) const;

  /// What stands at the buses besides the devices.
  struct Burden {
    std::vector<Complex> admittances;  ///< of each bus, without the network's own shunts
    std::vector<int> earthed;          ///< buses held at 0 V
  };
  /// Takes over the network and what the devices are in it. Where no device makes a voltage by
  /// itself, those that follow the network deliver nothing. Throws a RuntimeError where two
  /// voltages are held on one bus, and for a singular network.
  void connect(const RNetwork& net, const Burden& burden, const Devices& devices);

  /// Finds the voltages and currents that belong to the states.
  void solve(const Devices& devices, const std::vector<double>& states, double t);

  /// Corrects the states after a step.
  void end_step(const Devices& devices, std::vector<double>& states, double dt) const;

  // All that follows holds at the voltages and currents found last.

  void derivatives(const Devices& devices, const std::vector<double>& states, double t,
                   std::vector<double>& result) const;
  void record(const Devices& devices, const std::vector<double>& states, double t,
              std::vector<DeviceRecord>& records) const;
  Complex voltage(int bus) { return network_.at(bus); }
  /// The voltages of all buses.
  std::span<const Complex> voltages() { return {network_.everywhere().data(), buses_}; }

 private:
  /// Where a device stands in the list of states and in the network.
  struct Link {
    int state;  ///< the first of its states
    int bus;    ///< port of its bus
    int input;  ///< port into which it feeds: that of its bus, or its own when it holds the bus
    bool is_source;
    Complex gain;  ///< input for each unit of its drive; 0 when it is cut off
    double limit;  ///< of the current
    Drive drive;
    Terminal at;
  };

  bool find_terminals();
  void limit_currents();
  void couple_limits();

  std::size_t buses_ = 0;
  std::size_t states_ = 0;
  bool is_limiting_ = false;
  std::vector<int> places_;  ///< of the devices, one kind after the other, like the links
  std::vector<Link> links_;
  LinearNetwork network_;
  std::vector<int> limited_;  ///< the links with a limit
  CurrentLimits limits_;      ///< of these
};

}  // namespace der::rms
