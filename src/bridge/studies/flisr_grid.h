#pragma once

#include <string>
#include <vector>

#include "bridge/drawing/topology.h"
#include "der/automation/grid.h"
#include "request/request.h"

/// The drawn network as a graph of sections and switching devices, open ones included. The nodes of
/// the topology have the same numbers in it; more of them lie inside chains of elements.
struct DrawnGrid {
  der::flisr::DistGrid grid;
  /// The elements that each edge stands for; none for the substation breaker.
  std::vector<std::vector<const Dipole*>> elements;
  /// The element of each switching device; null for the substation breaker.
  std::vector<Dipole*> switches = {nullptr};
};

/// What an element is called where names are shown: its own, or for an unnamed one type and Id.
std::string element_name(const Dipole& dipole);
/// What the line is called that the element is a section of: "L12" for "L12 - 1".
std::string line_name(const Dipole& dipole);

/// Throws a refusal for a network with two sources, and a ValueError for data that are no
/// numbers. Warns when it has to guess numbers of customers.
DrawnGrid build_grid(const Topology& topology, const Request& request);
