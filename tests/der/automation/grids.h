#pragma once

#include <algorithm>
#include <map>
#include <string>

#include "der/automation/fault_study.h"

/// Draws grids between named nodes.
class GridDrawing {
 public:
  explicit GridDrawing(const std::string& source) { grid.set_source(node(source)); }

  /// A node is made when it is first named.
  int node(const std::string& name) {
    const auto [known, is_new] = nodes_.try_emplace(name);
    if (is_new) known->second = grid.add_node(name);
    return known->second;
  }
  GridDrawing& section(const std::string& a, const std::string& b, der::flisr::GEdge data = {}) {
    data.a = node(a);
    data.b = node(b);
    if (data.name.empty()) data.name = a + b;
    grid.edges.push_back(data);
    return *this;
  }
  /// A row of sections of the impedance `z` together, to the nodes `name` 1, 2, …
  GridDrawing& line(std::string from, const std::string& name, int sections, double z) {
    for (int k = 1; k <= sections; ++k) {
      const std::string to = name + std::to_string(k);
      section(from, to, {.z = z / sections});
      from = to;
    }
    return *this;
  }
  GridDrawing& device(const std::string& a, const std::string& b, der::flisr::Switch data) {
    grid.edges.push_back({.a = node(a), .b = node(b), .switch_ = data, .name = data.name});
    return *this;
  }
  GridDrawing& load(const std::string& at, double customers, double kw) {
    grid.loads.push_back({.node = node(at), .p_kw = kw, .customers = customers});
    return *this;
  }
  der::flisr::GEdge& edge(const std::string& name) {
    return *std::find_if(grid.edges.begin(), grid.edges.end(),
                         [&](const der::flisr::GEdge& edge) { return edge.name == name; });
  }

  der::flisr::DistGrid grid;

 private:
  std::map<std::string, int> nodes_;
};

/// Two feeders from one busbar, which an open switch joins at their ends. Only I2 is operated by
/// hand.
///
///     S =D1= A --- B =I1= C --- D =I2= E --- F =T (open)= H --- G =D2= S
///
/// B, D, F and H have 10, 20, 30 and 40 customers with 10 kW each.
inline GridDrawing two_feeders() {
  GridDrawing drawing("S");
  drawing.device("S", "A", {.name = "D1", .kind = "breaker", .remote = true, .fpi = true})
      .section("A", "B")
      .device("B", "C", {.name = "I1", .remote = true, .fpi = true})
      .section("C", "D")
      .device("D", "E", {.name = "I2"})
      .section("E", "F")
      .device("F", "H", {.name = "T", .closed = false, .remote = true})
      .section("H", "G")
      .device("S", "G", {.name = "D2", .kind = "breaker", .remote = true, .fpi = true})
      .load("B", 10, 100)
      .load("D", 20, 200)
      .load("F", 30, 300)
      .load("H", 40, 400);
  return drawing;
}
