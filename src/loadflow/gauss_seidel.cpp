#include "loadflow/gauss_seidel.h"

#include "loadflow/method.h"

namespace {

class GaussSeidel : public Method {
 public:
  explicit GaussSeidel(double accel) : accel_(accel) {}

  // One sweep. Every bus sees the voltages that were corrected before it, through its current.
  bool correct(Buses& buses) override {
    for (const int node : buses.pv_pq) {
      const Complex V = buses.phasor[node];
      const bool holds_magnitude = buses.kind[node] == BusKind::PV;
      const double Q =
          holds_magnitude ? (V * std::conj(buses.current[node])).imag() : buses.Qsch[node];
      const Complex wanted = Complex(buses.Psch[node], -Q) / std::conj(V);
      const Complex step = (wanted - buses.current[node]) / buses.Y.at(node, node);
      const Complex next = V + step;
      set_voltage(buses, node,
                  holds_magnitude ? buses.V[node] * next / std::abs(next) : V + accel_ * step);
    }
    return true;
  }

  void finish(Buses& buses) override {
    for (const int node : buses.pv_pq) buses.angV[node] = std::arg(buses.phasor[node]);
    for (const int node : buses.pq) buses.V[node] = std::abs(buses.phasor[node]);
  }

  const char* not_converged() const override {
    return "Gauss-Seidel : pas de convergence en %d itérations";
  }
  const char* singular() const override { return ""; }  // it solves no equations

 private:
  static void set_voltage(Buses& buses, int node, Complex V) {
    const Complex change = V - buses.phasor[node];
    buses.phasor[node] = V;
    for (int k = buses.Y.starts[node]; k < buses.Y.starts[node + 1]; ++k) {
      buses.current[buses.Y.rows[k]] += buses.Y.values[k] * change;
    }
  }

  double accel_;
};

}  // namespace

LoadFlow gauss_seidel::solver(double precision, std::optional<int> maxIter, double accel) {
  return solver_by(std::make_unique<GaussSeidel>(accel), precision, maxIter);
}
