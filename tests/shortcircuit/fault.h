#pragma once

#include "drawing.h"
#include "shortcircuit/short_circuit.h"

/// A drawn fault, computed. The base voltage is 20 kV unless the drawing says otherwise.
struct ComputedFault {
  ComputedFault(Drawing drawing, const std::string& type, int port)
      : request(
            drawing.header("cc-type", type).header("fault-port-Id", std::to_string(port)).text()) {
    const double volts = request.header("grid-voltage", 0.0).number().value_or(0);
    network.Ubase = volts > 0 ? volts / 1000 : 20;
    network.networkNeutralPortId = extractNetworkNeutralPortId(request);
    create_network(network, request);
    auto solution = solve_short_circuit(request, network);
    result = std::move(solution.result);
    elements = std::move(solution.elements);
  }

  /// Phase voltages of a port against the earth.
  std::array<Complex, 3> port(int id) const { return result.phase_voltages(terminal(id)); }
  const Port& terminal(int id) const { return *network.findPort(id); }

  /// Values of the element with an Id, which counts from 1.
  const FaultValues& element(int id) const { return elements.at(id - 1); }

  Request request;
  Network network;
  const std::vector<std::string>& warnings = network.warnings;
  ShortCircuitResult result;
  ElementValues elements;
};

#define EXPECT_COMPLEX(actual, expected, eps) \
  EXPECT_LT(std::abs(Complex(actual) - Complex(expected)), eps) << Complex(actual)
