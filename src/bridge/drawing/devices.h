#pragma once

#include "bridge/drawing/topology.h"
#include "der/dynamics/devices.h"

/// What a drawn element needs to know to become a device of a dynamic simulation.
struct DeviceSite {
  int bus;
  double kv;                  ///< nominal voltage
  double sb;                  ///< power base, MVA
  double f;                   ///< Hz
  bool leads_island = false;  ///< gives what is missing there
};

/// Whether the generator that a bus dipole stands for can feed an island.
bool makes_voltage(const Dipole& dipole);

/// Adds the device that a bus dipole stands for. False when it stands for none.
bool add_device(der::rms::Devices& devices, Dipole& dipole, const DeviceSite& site);
