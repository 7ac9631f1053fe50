#include "loadflow/equations.h"

namespace {

// The unit phasor of an angle. Corrections are small, where two terms of each series are exact.
Complex unit_phasor(double angle) {
  if (!(std::abs(angle) < 1e-3)) return std::polar(1.0, angle);
  const double square = angle * angle;
  return {1 - square / 2 * (1 - square / 12), angle * (1 - square / 6)};
}

}  // namespace

void Equations::evaluate() {
  current.assign(Y.size(), 0);
  for (int column = 1; column < Y.size(); ++column) {
    const Complex v = voltage[column];
    for (int k = Y.starts[column]; k < Y.starts[column + 1]; ++k) {
      current[Y.rows[k]] += Y.values[k] * v;
    }
  }
  power.resize(Y.size());
  for (int node = 1; node < Y.size(); ++node) {
    power[node] = voltage[node] * std::conj(current[node]);
  }
  for (const Following& f : following) {
    scheduled[f.node] = f.scheduled.at(std::abs(voltage[f.node]));
  }
}

void Equations::correct(int node, double angle, double relative_magnitude) {
  voltage[node] *= unit_phasor(angle) * (1 + relative_magnitude);
}
