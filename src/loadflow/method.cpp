#include "loadflow/method.h"

#include <algorithm>
#include <limits>

#include "base/texts.h"

namespace {

/// Runs a method on one network, time and again.
class Solver {
 public:
  Solver(std::unique_ptr<Method> method, double precision, std::optional<int> maxIter)
      : method_(std::move(method)), precision_(precision), maxIter_(maxIter) {}

  void run(Network& network) {
    network.initNetwork();
    read_admittances(network);
    read_buses(network);
    const bool first_run = !network.converged;
    if (first_run && shifts_phases(network)) start_behind_transformers();
    method_->start(buses_);
    network.converged = false;
    network.iterations = 0;
    while (true) {
      update_powers();
      const double mismatch = largest_mismatch();
      const bool balanced = buses_.joined_to_slack && mismatch <= precision_;
      network.converged = balanced && !has_collapsed();
      if (balanced || network.iterations >= cap(mismatch)) break;
      ++network.iterations;
      if (!method_->correct(buses_)) {
        network.errorMessage = method_->singular();
        break;
      }
    }
    method_->finish(buses_);
    if (!*network.converged && network.errorMessage.empty()) {
      network.errorMessage = texts::format(method_->not_converged(), {network.iterations});
    }
    network.setLoadFlowResults(buses_.P, buses_.Q, buses_.V, buses_.angV);
  }

 private:
  // Without a cap, corrections would go on for ever once the voltages are no numbers.
  int cap(double mismatch) const {
    return maxIter_.value_or(std::isnan(mismatch) ? 0 : std::numeric_limits<int>::max());
  }

  void read_admittances(const Network& network) {
    const SparseMatrix<Complex>& all = network.admittanceMatrix;
    if (all.starts != starts_ || all.rows != rows_) {
      starts_ = all.starts;
      rows_ = all.rows;
      find_places();
      buses_.Y.values.resize(places_.size());
      method_->analyse(buses_);
    }
    const double Zbase = network.Zbase();
    for (std::size_t k = 0; k < places_.size(); ++k) {
      buses_.Y.values[k] = all.values[places_[k]] * Zbase;
    }
  }

  // The neutral, node 0, has no voltage: of its entries, only that on the diagonal stays.
  void find_places() {
    SparseMatrix<Complex>& Y = buses_.Y = {};
    places_.clear();
    for (std::size_t column = 0; column + 1 < starts_.size(); ++column) {
      for (int k = starts_[column]; k < starts_[column + 1]; ++k) {
        if ((rows_[k] == 0) != (column == 0)) continue;
        Y.rows.push_back(rows_[k]);
        places_.push_back(k);
      }
      Y.starts.push_back(static_cast<int>(Y.rows.size()));
    }
  }

  void read_buses(const Network& network) {
    const std::size_t n = network.numNodes;
    BusTable table = network.busTable();
    for (auto* values :
         {&buses_.Psch, &buses_.Qsch, &buses_.V, &buses_.angV, &buses_.P, &buses_.Q}) {
      values->resize(n);
    }
    // The angle of a junction without an element is remembered here alone.
    for (const Bus& bus : table.buses) buses_.angV[bus.node] = bus.main->phase;
    buses_.phasor.resize(n);
    for (std::size_t node = 0; node < n; ++node) {
      buses_.Psch[node] = (table.Pgen[node] - table.Pload[node]) / network.Sbase;
      buses_.Qsch[node] = (table.Qgen[node] - table.Qload[node]) / network.Sbase;
      buses_.V[node] = table.V[node] / network.Ubase;
      buses_.update_phasor(static_cast<int>(node));
    }
    buses_.pv_pq = table.nodes({BusKind::PV, BusKind::PQ});
    buses_.pq = table.nodes({BusKind::PQ});
    const auto slack = table.slack();
    buses_.joined_to_slack = std::all_of(buses_.pv_pq.begin(), buses_.pv_pq.end(), [&](int node) {
      return slack && network.sections[node] == network.sections[*slack];
    });
    buses_.kind = std::move(table.kind);
  }

  static bool shifts_phases(const Network& network) {
    const auto& dipoles = network.networkComponents;
    return std::any_of(dipoles.begin(), dipoles.end(),
                       [](const Dipole* dipole) { return std::arg(dipole_ratio(*dipole)) != 0; });
  }

  // A transformer that shifts the phase puts all that lies behind it at another angle, too far off
  // for the corrections to find it. Angles that nobody gave start where they are without load.
  void start_behind_transformers() {
    const SparseMatrix<Complex>& Y = buses_.Y;
    const auto is_free = [&](int node) {
      return buses_.kind[node] == BusKind::PQ || buses_.kind[node] == BusKind::PV;
    };
    std::vector<Entry<Complex>> entries;
    std::vector<Complex> voltage(Y.size());
    for (int column = 0; column < Y.size(); ++column) {
      if (!is_free(column)) {
        entries.push_back({column, column, 1});
        voltage[column] += buses_.phasor[column];
      }
      for (int k = Y.starts[column]; k < Y.starts[column + 1]; ++k) {
        if (!is_free(Y.rows[k])) continue;
        if (is_free(column)) {
          entries.push_back({Y.rows[k], column, Y.values[k]});
        } else {
          voltage[Y.rows[k]] -= Y.values[k] * buses_.phasor[column];
        }
      }
    }
    const SparseMatrix<Complex> matrix(Y.size(), entries);
    SparseSolver<Complex> solver(matrix);
    if (!solver.factor(matrix)) return;
    solver.solve(voltage);
    for (const int node : buses_.pv_pq) {
      if (buses_.angV[node] != 0 || !is_finite(voltage[node])) continue;
      buses_.angV[node] = std::arg(voltage[node]);
      buses_.update_phasor(node);
    }
  }

  // At 0 V the powers balance whatever current flows into the node: no state of a network.
  bool has_collapsed() const {
    constexpr double least = 1e-3;
    return std::any_of(buses_.pq.begin(), buses_.pq.end(),
                       [&](int node) { return buses_.V[node] < least; });
  }

  void update_powers() {
    const SparseMatrix<Complex>& Y = buses_.Y;
    buses_.current.assign(Y.size(), 0);
    for (int column = 1; column < Y.size(); ++column) {
      for (int k = Y.starts[column]; k < Y.starts[column + 1]; ++k) {
        buses_.current[Y.rows[k]] += Y.values[k] * buses_.phasor[column];
      }
    }
    for (int node = 1; node < Y.size(); ++node) {
      const Complex S = buses_.phasor[node] * std::conj(buses_.current[node]);
      buses_.P[node] = S.real();
      buses_.Q[node] = S.imag();
    }
  }

  // In magnitude; NaN as soon as one mismatch is NaN.
  double largest_mismatch() const {
    double largest = 0;
    const auto take = [&largest](double mismatch) {
      if (std::isnan(mismatch) || std::abs(mismatch) > largest) largest = std::abs(mismatch);
    };
    for (const int node : buses_.pv_pq) take(buses_.DP(node));
    for (const int node : buses_.pq) take(buses_.DQ(node));
    return largest;
  }

  std::unique_ptr<Method> method_;
  double precision_;
  std::optional<int> maxIter_;
  Buses buses_;
  std::vector<int> starts_, rows_;  ///< pattern of the network's admittance matrix
  std::vector<int> places_;         ///< where its values stand that the buses take over
};

}  // namespace

LoadFlow solver_by(std::unique_ptr<Method> method, double precision, std::optional<int> maxIter) {
  const auto solver = std::make_shared<Solver>(std::move(method), precision, maxIter);
  return [solver](Network& network) { solver->run(network); };
}
