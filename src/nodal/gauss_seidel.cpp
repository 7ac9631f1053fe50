#include "nodal/gauss_seidel.h"

namespace {

class GaussSeidel : public Method {
 public:
  void start(const Equations& equations) override {
    scheduled_.assign(equations.Y.size(), nullptr);
    for (const auto& [node, scheduled] : equations.following) scheduled_[node] = &scheduled;
  }

  // One sweep. Every bus sees the voltages that were corrected before it, through its current.
  bool correct(Equations& equations) override {
    for (const int node : equations.pv_pq) {
      const Complex v = equations.voltage[node];
      const Complex power = v * std::conj(equations.current[node]);
      Complex next;
      if (equations.kind[node] == BusKind::PV) {
        next = v + step(equations, node, {equations.scheduled[node].real(), power.imag()});
        next *= std::abs(v) / std::abs(next);
      } else if (scheduled_[node]) {
        next = balanced(equations, node, *scheduled_[node]);
      } else {
        next = v + step(equations, node, equations.scheduled[node]);
      }
      set_voltage(equations, node, next);
    }
    return true;
  }

  int max_corrections() const override { return 500; }
  const char* not_converged() const override {
    return "Gauss-Seidel : pas de convergence en %d itérations";
  }
  const char* singular() const override { return ""; }  // it solves no equations

 private:
  // Brings the current to that of a power at the present voltage.
  static Complex step(const Equations& equations, int node, Complex power) {
    const Complex wanted = std::conj(power / equations.voltage[node]);
    return (wanted - equations.current[node]) / equations.Y.values[equations.diagonal[node]];
  }

  // The voltage nearer to balance when the scheduled power follows it: one Newton step in angle and
  // relative magnitude.
  static Complex balanced(const Equations& equations, int node, const PowerLaw& scheduled) {
    const Complex v = equations.voltage[node];
    const double magnitude = std::abs(v);
    const Complex power = v * std::conj(equations.current[node]);
    const Complex own =
        magnitude * magnitude * std::conj(equations.Y.values[equations.diagonal[node]]);
    const Complex by_angle = Complex(0, 1) * (power - own);
    const Complex by_magnitude = power + own - scheduled.slope(magnitude) * magnitude;
    const Complex mismatch = scheduled.at(magnitude) - power;
    const auto cross = [](Complex a, Complex b) { return (std::conj(a) * b).imag(); };
    const double determinant = cross(by_angle, by_magnitude);
    const double angle = cross(mismatch, by_magnitude) / determinant;
    const double change = cross(by_angle, mismatch) / determinant;
    return v * std::polar(1.0, angle) * (1 + change);
  }

  static void set_voltage(Equations& equations, int node, Complex v) {
    const Complex change = v - equations.voltage[node];
    equations.voltage[node] = v;
    const SparseMatrix<Complex>& Y = equations.Y;
    for (int k = Y.starts[node]; k < Y.starts[node + 1]; ++k) {
      equations.current[Y.rows[k]] += Y.values[k] * change;
    }
  }

  std::vector<const PowerLaw*> scheduled_;  ///< of each node where it follows the voltage
};

}  // namespace

std::unique_ptr<Method> gauss_seidel::method() { return std::make_unique<GaussSeidel>(); }
