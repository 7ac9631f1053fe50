#pragma once

#include <optional>
#include <string>
#include <vector>

#include "circuit/network.h"
#include "shortcircuit/result.h"

/// Devices that earth the neutral of a network: solidly, not at all, or through a resistor, a
/// reactor or a Petersen coil.
namespace earthing {

/// A Petersen coil without an inductance of its own.
bool tunes_itself(const Dipole& device);

/// What a device is to its network.
struct Neutral {
  std::string mode;
  double ic = 0;                 ///< capacitive earth-fault current of the network, A
  std::string error;             ///< why a Petersen coil cannot tune itself
  std::optional<double> L;       ///< of a coil, H
  std::optional<double> detune;  ///< excess of a coil's current over ic, or over its share of it
  std::optional<Complex> Zn;     ///< between neutral point and earth, ohm; absent when isolated
};
Neutral neutral_impedance(const Dipole& device, const EarthedNetwork& around);

/// A device during a fault.
struct Device {
  std::string name;
  Neutral neutral;
  double v0 = 0;  ///< zero-sequence voltage at its terminal, V
  double In = 0;  ///< current through it, A
};

/// The devices of a network in their order; empty when it has none. Their results become tags of
/// their dipoles too.
std::vector<Device> evaluate(Network& network, const ShortCircuitResult& fault,
                             const ElementValues& elements);

/// The answer's section; empty without devices.
std::string section(const std::vector<Device>& devices);

}  // namespace earthing
