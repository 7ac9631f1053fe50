#pragma once

#include <gtest/gtest.h>

#include "circuit/kinds.h"
#include "circuit/load_flow.h"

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

  void run(const LoadFlow& solver) {
    getAdmittanceMatrix();
    ASSERT_NO_THROW(checkLoadFlowNetwork());
    solver(*this);
  }

 private:
  void join(int point, Port& port) {
    if (point >= static_cast<int>(points_.size())) points_.resize(point + 1);
    if (!points_[point]) points_[point] = &port;
    port.connect(*points_[point]);
  }

  std::vector<Port*> points_;
};
