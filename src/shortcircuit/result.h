#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/complex.h"
#include "circuit/dipole.h"

/// Phase quantities a, b, c of the sequence quantities zero, positive, negative.
std::array<Complex, 3> phases(const std::array<Complex, 3>& sequences);

/// What a converter adds to a fault.
struct ConverterContribution {
  std::string name;
  double Isk = 0;  ///< A
  /// Ohm, between fault and converter; absent when converters feed alone.
  std::optional<double> Zfj;
};

/// The network around a device that earths its neutral.
struct EarthedNetwork {
  double Un = 0;            ///< nominal voltage, kV line to line
  double c0 = 0;            ///< capacitance to earth of each phase, F
  int coils = 0;            ///< Petersen coils that tune themselves to it together
  bool at_portOut = false;  ///< which terminal of the device is there
};
using EarthedNetworks = std::unordered_map<int, EarthedNetwork>;  ///< by number of the device

/// Values of the elements during the fault, by number of the dipole: a drawing may give two the
/// same Id.
using ElementValues = std::vector<FaultValues>;

/// One computed fault. Arrays over the sequences stand in the order zero, positive, negative; phase
/// a is the reference. An impedance without a path to the neutral is infinite.
struct ShortCircuitResult {
  using PortValues = std::vector<Complex>;  ///< by place of the terminal

  std::string type;      ///< "3ph", "2ph_isolated", "2ph_to_ground" or "1ph"
  std::string Icc_type;  ///< "max" or "min"
  std::int64_t fault_port = 0;
  double c = 0;                               ///< voltage factor
  double Un = 0;                              ///< nominal voltage, V line to line
  double E = 0;                               ///< equivalent source voltage, V phase to neutral
  Complex E_eq;                               ///< E and what the converters add to it
  Complex Z1, Z2, Z0;                         ///< seen from the fault, ohm
  std::array<Complex, 3> I;                   ///< sequence currents into the fault, A
  Complex Ia, Ib, Ic;                         ///< phase currents into the fault, A
  Complex IE;                                 ///< earth current, A
  double Ik = 0;                              ///< initial symmetrical short-circuit current, A
  double kappa = 0, ip = 0;                   ///< peak factor and peak current, A
  bool far = false;                           ///< from the generators
  std::optional<double> Ib_break, Ik_steady;  ///< A, only far from the generators
  double Sk = 0;                              ///< short-circuit power, VA
  std::string phase;                          ///< the reported phase, "a" or "b"
  std::vector<std::pair<std::string, double>> all;  ///< largest phase current of each fault type, A
  double Ik_PF = 0;                                 ///< the converters' part of Ik, A
  std::vector<ConverterContribution> converters;
  bool island = false;  ///< converters alone feed the fault

  EarthedNetworks earthed;

  std::array<PortValues, 3> port_v;  ///< potentials for 1 A injected at the fault, V
  PortValues port_rest;              ///< E as ideal transformers pass it on, without any current, V
  PortValues port_E;  ///< potentials before the fault, with what converters add, V phase to neutral
  /// Zero-sequence potentials that an earth fault gives a part without earth, V.
  PortValues port_shift;

  /// Sequence voltage of a port during the fault.
  Complex port_voltage(const Port& port, int sequence) const;
  /// Voltages of its phases to earth during the fault.
  std::array<Complex, 3> phase_voltages(const Port& port) const;
  /// The source voltage E at a port, as transformers pass it on.
  Complex voltage_at_rest(const Port& port) const;
  /// Voltage of phase a before the fault, with what converters add. That which converters alone
  /// would hold is unknown; it counts as E.
  Complex voltage_before(const Port& port) const;
};
