#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "bridge/drawing/topology.h"
#include "der/dynamics/network.h"

/// What stands in rows side by side between two nodes, and is one line of a simulation. A row
/// carries as long as nothing in it is open, and each switch that was opened needs its own closing.
class Rows {
 public:
  /// Everything is closed at first. The admittances are those of the branches, per unit.
  Rows(const SeriesElement& element, const std::vector<Complex>& admittances);

  // A name means the element that bears it, or those whose names begin with it and " - ", or all
  // when it joins their names.

  void open(std::string_view name, der::rms::RLine& line);
  /// A switch brings back the lines and transformers in its row, too.
  void close(std::string_view name, der::rms::RLine& line);
  /// From now on it waits for the moment to close, and keeps nobody else from doing so.
  void wait(std::string_view name) { waiting_.merge(meant_by(name)); }
  /// What else is open in its row, and would stay so; empty when nothing is.
  std::string obstacles(std::string_view name) const;

 private:
  using Elements = std::set<const Dipole*>;
  struct Row {
    Complex admittance;
    bool is_contact;
    std::vector<const Dipole*> elements;
  };

  static bool holds_any(const Row& row, const Elements& elements);
  Elements meant_by(std::string_view name) const;
  Elements closed_by(std::string_view name) const;
  /// Gives the line what its rows carry together. False when none of them carries.
  bool update(der::rms::RLine& line) const;

  std::vector<Row> rows_;
  Elements open_, waiting_;
};
