#include "nodal/equations.h"

#include <algorithm>

void Equations::evaluate() {
  current.assign(Y.size(), 0);
  for (int column = 1; column < Y.size(); ++column) {
    const Complex v = voltage[column];
    for (int k = Y.starts[column]; k < Y.starts[column + 1]; ++k) {
      current[Y.rows[k]] += times(Y.values[k], v);
    }
  }
  power.resize(Y.size());
  for (int node = 1; node < Y.size(); ++node) {
    power[node] = times(voltage[node], std::conj(current[node]));
  }
  for (const Following& f : following) {
    scheduled[f.node] = f.scheduled.at(std::abs(voltage[f.node]));
  }
}

bool Equations::falls_below(double magnitude) const {
  return std::ranges::any_of(
      pv_pq, [&](int node) { return std::norm(voltage[node]) < magnitude * magnitude; });
}
