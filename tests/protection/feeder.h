#pragma once

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "circuit/parts.h"
#include "circuits.h"
#include "protection/protection.h"

/// A network whose fault has been computed by hand.
struct Feeder : testing::Test {
  using Data = std::vector<std::pair<std::string, Value>>;
  using Sequences = std::array<Complex, 3>;  ///< zero, positive, negative

  Network network;
  ShortCircuitResult fault;
  ElementValues values;

  Feeder() {
    fault.type = "3ph";
    fault.E = 10000;
    fault.Ik = 1000;
    fault.all = {{"3ph", fault.Ik}};
  }

  /// An element that carries the given sequence currents during the fault.
  Dipole& element(const std::string& type, const std::string& name, Sequences current,
                  const Data& data = {}) {
    Dipole& dipole = network.add(type, name);
    dipole.Id = dipole.number + 1;
    dipole.portIn.Id = 2 * dipole.Id - 1;
    dipole.portOut.Id = 2 * dipole.Id;
    for (const auto& [key, value] : data) dipole.extra[key] = value;
    values.push_back({.I = phases(current), .Iseq = current});
    return dipole;
  }

  Dipole& breaker(const std::string& name, Sequences current, const Data& data) {
    return element("Switch", name, current, data);
  }

  /// Gives a terminal its value; those before it have `elsewhere` unless they got one.
  static void set(ShortCircuitResult::PortValues& values, const Port& port, Complex value,
                  Complex elsewhere = 0) {
    const auto at = static_cast<std::size_t>(place(port));
    if (values.size() <= at) values.resize(at + 1, elsewhere);
    values[at] = value;
  }

  protection::Result evaluate(double margin = 0.3) {
    network.findNodes();
    return protection::evaluate(network, fault, values, margin).value();
  }
};
