#pragma once

#include <optional>
#include <string>
#include <vector>

#include "circuit/network.h"
#include "shortcircuit/result.h"

/// Devices that earth the neutral of a network: solidly, not at all, or through a resistor, a
/// reactor or a Petersen coil.
namespace earthing {

/// A load bus whose `derType` is "earthing", drawn between a point and the neutral.
bool is_earthing(const Dipole& dipole);

/// What a device is, in a network with the capacitance c0 to earth, F.
struct Neutral {
  std::string mode;
  double ic = 0;                    ///< capacitive earth-fault current of the network, A
  std::string error;                ///< why a Petersen coil cannot tune itself
  std::optional<double> L, detune;  ///< of a coil: H, and excess of its current over ic
  std::optional<Complex> Zn;        ///< between neutral point and earth, ohm; absent when isolated
};
Neutral neutral_impedance(const Dipole& device, double c0);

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
                             const FaultValuesById& elements);

/// The answer's section; empty without devices.
std::string section(const std::vector<Device>& devices);

}  // namespace earthing
