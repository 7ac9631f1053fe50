#pragma once

#include <gtest/gtest.h>

#include "circuit/kinds.h"
#include "loadflow/regulation.h"
#include "nodal/newton_raphson.h"

/// A network whose ohms are per unit of 100 MVA and 10 kV.
class Grid : public Network {
 public:
  /// Joins a dipole between a point, counted from 1, and the neutral.
  Dipole& on(int point, Dipole& dipole) {
    join(point, dipole.portIn);
    join(0, dipole.portOut);
    return dipole;
  }

  /// A line with its charging, or a transformer with its ratio at `from`.
  Dipole& line(int from, int to, Complex Z, double charging = 0, double ratio = 1) {
    Dipole& dipole = kinds::Impedance(*this, Z);
    if (ratio != 1) dipole.extra["tapRatio"] = ratio;
    join(from, dipole.portIn);
    join(to, dipole.portOut);
    if (charging != 0) {
      for (const int end : {from, to}) on(end, kinds::Admittance(*this, Complex(0, charging / 2)));
    }
    return dipole;
  }

  /// The load flow of the grid as it is drawn, without regulation.
  void run(std::unique_ptr<Method> method, const SearchOptions& options = {}) {
    getAdmittanceMatrix();
    ASSERT_NO_THROW(checkLoadFlowNetwork());
    LoadFlow flow(*this, std::move(method), options);
    flow.run();
    flow.write_results();
  }

  /// The same with all equipment regulated.
  void regulate(std::unique_ptr<Method> method = newton_raphson::method()) {
    errorMessage.clear();
    warnings.clear();
    regulation::normalize(*this);
    getAdmittanceMatrix();
    ASSERT_NO_THROW(checkLoadFlowNetwork());
    regulation::solve_load_flow(*this, std::move(method), {.precision = 1e-9});
  }

 private:
  void join(int point, Port& port) {
    if (point >= static_cast<int>(points_.size())) points_.resize(point + 1);
    if (!points_[point]) points_[point] = &port;
    port.connect(*points_[point]);
  }

  std::vector<Port*> points_;
};

/// A result tag of a dipole.
inline double tag(const Dipole& dipole, std::string_view name) {
  return *dipole.out_tags.at(name).number();
}
