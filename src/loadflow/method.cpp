#include "loadflow/method.h"

#include <limits>

#include "base/groups.h"
#include "base/texts.h"

namespace {

// The admittance matrix per unit. The neutral, node 0, has no voltage.
SparseMatrix<Complex> admittances(const Network& network) {
  const SparseMatrix<Complex>& all = network.admittanceMatrix;
  const double Zbase = network.Zbase();
  SparseMatrix<Complex> Y;
  Y.rows.reserve(all.rows.size());
  Y.values.reserve(all.rows.size());
  for (int column = 0; column < all.size(); ++column) {
    for (int k = all.starts[column]; k < all.starts[column + 1]; ++k) {
      if ((all.rows[k] == 0) != (column == 0)) continue;
      Y.rows.push_back(all.rows[k]);
      Y.values.push_back(all.values[k] * Zbase);
    }
    Y.starts.push_back(static_cast<int>(Y.rows.size()));
  }
  return Y;
}

Buses start_values(const Network& network) {
  Buses buses;
  BusTable table = network.busTable();
  buses.Y = admittances(network);
  buses.pv_pq = table.nodes({BusKind::PV, BusKind::PQ});
  buses.pq = table.nodes({BusKind::PQ});
  const int n = network.numNodes;
  for (auto* values : {&buses.Psch, &buses.Qsch, &buses.V, &buses.P, &buses.Q}) values->resize(n);
  buses.phasor.resize(n);
  buses.angV = std::move(table.phase);
  for (int node = 0; node < n; ++node) {
    buses.Psch[node] = (table.Pgen[node] - table.Pload[node]) / network.Sbase;
    buses.Qsch[node] = (table.Qgen[node] - table.Qload[node]) / network.Sbase;
    buses.V[node] = table.V[node] / network.Ubase;
    buses.update_phasor(node);
  }
  buses.kind = std::move(table.kind);
  return buses;
}

bool all_joined_to_slack(const Buses& buses) {
  Groups sections(buses.Y.size());
  int slack = -1;
  for (int column = 1; column < buses.Y.size(); ++column) {
    if (buses.kind[column] == BusKind::Slack) slack = column;
    for (int k = buses.Y.starts[column]; k < buses.Y.starts[column + 1]; ++k) {
      sections.join(buses.Y.rows[k], column);
    }
  }
  for (const int node : buses.pv_pq) {
    if (slack < 0 || sections.of(node) != sections.of(slack)) return false;
  }
  return true;
}

void update_powers(Buses& buses) {
  const SparseMatrix<Complex>& Y = buses.Y;
  buses.current.assign(Y.size(), 0);
  for (int column = 1; column < Y.size(); ++column) {
    for (int k = Y.starts[column]; k < Y.starts[column + 1]; ++k) {
      buses.current[Y.rows[k]] += Y.values[k] * buses.phasor[column];
    }
  }
  for (int node = 1; node < Y.size(); ++node) {
    const Complex S = buses.phasor[node] * std::conj(buses.current[node]);
    buses.P[node] = S.real();
    buses.Q[node] = S.imag();
  }
}

// The largest power mismatch in magnitude; NaN as soon as one is NaN.
double largest_mismatch(const Buses& buses) {
  double largest = 0;
  const auto take = [&largest](double mismatch) {
    if (std::isnan(mismatch) || std::abs(mismatch) > largest) largest = std::abs(mismatch);
  };
  for (const int node : buses.pv_pq) take(buses.DP(node));
  for (const int node : buses.pq) take(buses.DQ(node));
  return largest;
}

void run(Network& network, Method& method, double precision, std::optional<int> maxIter) {
  network.initNetwork();
  network.converged = false;
  network.iterations = 0;
  Buses buses = start_values(network);
  buses.joined_to_slack = all_joined_to_slack(buses);
  method.start(buses);
  while (true) {
    update_powers(buses);
    const double mismatch = largest_mismatch(buses);
    network.converged = buses.joined_to_slack && mismatch <= precision;
    if (*network.converged ||
        network.iterations >= maxIter.value_or(std::numeric_limits<int>::max()))
      break;
    if (std::isnan(mismatch) && !maxIter) break;
    ++network.iterations;
    if (!method.correct(buses)) {
      network.errorMessage = method.singular();
      break;
    }
  }
  method.finish(buses);
  if (!*network.converged && network.errorMessage.empty()) {
    network.errorMessage =
        texts::format(method.not_converged(), {std::to_string(network.iterations)});
  }
  network.setLoadFlowResults(buses.P, buses.Q, buses.V, buses.angV);
}

}  // namespace

LoadFlow solver_by(std::shared_ptr<Method> method, double precision, std::optional<int> maxIter) {
  return [method = std::move(method), precision, maxIter](Network& network) {
    run(network, *method, precision, maxIter);
  };
}
