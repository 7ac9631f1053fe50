#include "loadflow/load_flow.h"

#include <algorithm>
#include <numbers>
#include <unordered_map>

#include "base/texts.h"

namespace {

double larger_part(Complex z) { return std::max(std::abs(z.real()), std::abs(z.imag())); }

/// Voltage of the second node for 1 at the first, without load, where a transformer lies between.
class Ratios {
 public:
  explicit Ratios(const Network& network) : nodes_(network.numNodes) {
    for (const Branch& branch : network.branches) {
      const bool transforms = std::ranges::any_of(
          branch.chain, [](const Branch::Link& link) { return dipole_ratio(*link.dipole) != 1.0; });
      if (!transforms || !branch.nodeOut) continue;
      const Complex ratio = branch.equivalent().ratio;
      ratios_.emplace(key(branch.nodeIn, *branch.nodeOut), 1.0 / ratio);
      ratios_.emplace(key(*branch.nodeOut, branch.nodeIn), ratio);
    }
  }

  Complex between(int from, int to) const {
    if (ratios_.empty()) return 1;
    const auto found = ratios_.find(key(from, to));
    return found == ratios_.end() ? 1 : found->second;
  }

 private:
  std::int64_t key(int from, int to) const { return std::int64_t{from} * nodes_ + to; }

  int nodes_;
  std::unordered_map<std::int64_t, Complex> ratios_;
};

}  // namespace

LoadFlow::LoadFlow(Network& drawn, std::unique_ptr<Method> method, const LoadFlowOptions& options)
    : network(drawn), method_(std::move(method)), options_(options) {
  read_injections();
  find_no_load_voltages();
  read_admittances();
  method_->analyse(equations_);
}

void LoadFlow::read_injections() {
  std::vector<Injection> drawn;
  starts_.assign(network.numNodes + 1, 0);
  for (Dipole* dipole : network.networkComponents) {
    const auto node = dipole->getBusIndex();
    if (!node) continue;
    Injection& injection = drawn.emplace_back(Injection{.dipole = dipole, .node = *node});
    injection.generated = {dipole->Pgen, dipole->Qgen};
    injection.consumed = {dipole->Pload, dipole->Qload};
    if (dipole->kind() == Kind::PVbus) {
      injection.V = dipole->V != 0 ? dipole->V : network.Ubase;  // the rated voltage
    }
    ++starts_[*node + 1];
  }
  for (int node = 0; node < network.numNodes; ++node) starts_[node + 1] += starts_[node];
  std::vector<int> next = starts_;
  injections_.resize(drawn.size());
  for (Injection& injection : drawn) injections_[next[injection.node]++] = std::move(injection);
}

// Walks from the slack over everything that conducts.
void LoadFlow::find_no_load_voltages() {
  const Ratios ratios(network);
  const SparseMatrix<Complex>& Y = network.admittanceMatrix;
  no_load_.assign(network.numNodes, 0);
  std::vector<int> reached;
  for (const Injection& injection : injections_) {
    const Dipole& dipole = *injection.dipole;
    if (dipole.kind() != Kind::SlackBus || dipole.V == 0 || !reached.empty()) continue;
    no_load_[injection.node] = std::polar(dipole.V / network.Ubase, dipole.phase);
    reached.push_back(injection.node);
  }
  for (std::size_t k = 0; k < reached.size(); ++k) {
    const int node = reached[k];
    for (int place = Y.starts[node]; place < Y.starts[node + 1]; ++place) {
      const int next = Y.rows[place];
      if (next == 0 || no_load_[next] != 0.0) continue;
      no_load_[next] = no_load_[node] * ratios.between(node, next);
      reached.push_back(next);
    }
  }
}

void LoadFlow::read_admittances() {
  const SparseMatrix<Complex>& all = network.admittanceMatrix;
  SparseMatrix<Complex>& Y = equations_.Y;
  const double Zbase = network.Zbase();
  for (int column = 0; column < all.size(); ++column) {
    const Complex factor = no_load_[column] * Zbase;
    for (int k = all.starts[column]; k < all.starts[column + 1]; ++k) {
      const int row = all.rows[k];
      if ((row == 0) != (column == 0)) continue;  // the neutral has no voltage
      if (row == column) equations_.diagonal.push_back(static_cast<int>(Y.rows.size()));
      Y.rows.push_back(row);
      Y.values.push_back(std::conj(no_load_[row]) * all.values[k] * factor);
    }
    Y.starts.push_back(static_cast<int>(Y.rows.size()));
  }
  equations_.kind.assign(network.numNodes, BusKind::None);
  equations_.scheduled.assign(network.numNodes, 0);
  rounding_.resize(network.numNodes);
  leader_.assign(network.numNodes, nullptr);
  for (int node = 1; node < network.numNodes; ++node) schedule(node);
}

// Decides the kind of a bus and sums up what its dipoles do.
void LoadFlow::schedule(int node) {
  const double base = std::abs(no_load_[node]);
  const bool has_dipoles = starts_[node] < starts_[node + 1];
  if (base == 0) {  // nothing joins it to the slack
    equations_.joined_to_slack = equations_.joined_to_slack && !has_dipoles;
    return;
  }
  BusKind kind = BusKind::PQ;
  const Injection* leader = nullptr;
  PowerLaw sum;
  for (int k = starts_[node]; k < starts_[node + 1]; ++k) {
    const Injection& injection = injections_[k];
    sum.constant += injection.generated - injection.consumed + injection.following.constant;
    sum.by_voltage += injection.following.by_voltage;
    sum.by_square += injection.following.by_square;
    const BusKind own = injection.dipole->kind() == Kind::SlackBus ? BusKind::Slack
                        : injection.V                              ? BusKind::PV
                                                                   : BusKind::PQ;
    if (own <= kind) continue;
    kind = own;
    leader = &injection;
  }
  equations_.kind[node] = kind;
  leader_[node] = leader;
  equations_.scheduled[node] = sum.constant / network.Sbase;
  if (!sum.follows_voltage()) return;
  equations_.following.push_back(
      {node,
       {sum.constant / network.Sbase, sum.by_voltage * (base / network.Sbase),
        sum.by_square * (base * base / network.Sbase)}});
}

void LoadFlow::start(const std::vector<Complex>& voltages) {
  constexpr double rounding = 1e-14;
  equations_.following.clear();
  for (const int node : regulated_) schedule(node);
  equations_.pv_pq.clear();
  equations_.pq.clear();
  equations_.voltage = voltages;
  equations_.voltage.resize(network.numNodes, 1);
  for (int node = 0; node < network.numNodes; ++node) {
    const BusKind kind = equations_.kind[node];
    Complex& voltage = equations_.voltage[node];
    rounding_[node] = rounding * larger_part(equations_.Y.values[equations_.diagonal[node]]);
    if (kind == BusKind::None) voltage = 0;
    if (kind == BusKind::PQ) equations_.pq.push_back(node);
    if (kind == BusKind::PQ || kind == BusKind::PV) equations_.pv_pq.push_back(node);
    if (kind == BusKind::PV) {
      voltage *= *leader_[node]->V / network.Ubase / std::abs(no_load_[node] * voltage);
    }
  }
  for (const auto& [node, scheduled] : equations_.following) {
    rounding_[node] += rounding * larger_part(scheduled.slope(1));
  }
  method_->start(equations_);
}

bool LoadFlow::run() {
  start(solution_);
  if (solve()) return true;
  if (solution_.empty()) return false;
  start({});  // the last solution may lie too far off
  return solve();
}

bool LoadFlow::solve() {
  const int cap = options_.max_corrections.value_or(method_->max_corrections());
  failure_.clear();
  corrections_ = 0;
  equations_.evaluate();
  while (!is_balanced()) {
    if (corrections_ == cap) return fail(texts::format(method_->not_converged(), {cap}));
    ++corrections_;
    if (!method_->correct(equations_)) return fail(method_->singular());
    equations_.evaluate();
  }
  if (has_collapsed()) return fail(texts::format(method_->not_converged(), {corrections_}));
  solution_ = equations_.voltage;
  return true;
}

bool LoadFlow::fail(std::string message) {
  failure_ = std::move(message);
  return false;
}

// The mismatches are small beside the powers of the network, or as small as rounding lets them be.
bool LoadFlow::is_balanced() const {
  double largest = 0;
  for (int node = 1; node < network.numNodes; ++node) {
    largest = std::max(
        {largest, larger_part(equations_.power[node]), larger_part(equations_.scheduled[node])});
  }
  const double tolerance = options_.precision * std::min(1.0, largest);
  const auto is_small = [&](int node, double mismatch) {
    return std::abs(mismatch) <= std::max(tolerance, rounding_[node]);
  };
  for (const int node : equations_.pv_pq) {
    if (!is_small(node, equations_.mismatch(node).real())) return false;
  }
  for (const int node : equations_.pq) {
    if (!is_small(node, equations_.mismatch(node).imag())) return false;
  }
  return equations_.joined_to_slack;
}

// Near 0 V the powers balance whatever current flows into the node: no state of a network.
bool LoadFlow::has_collapsed() const {
  constexpr double least = 0.01;
  return std::ranges::any_of(equations_.pv_pq, [this](int node) {
    return std::norm(equations_.voltage[node]) < least * least;
  });
}

double LoadFlow::voltage(int node) const {
  return std::abs(no_load_[node]) * (solution_.empty() ? 1 : std::abs(solution_[node]));
}

Injection* LoadFlow::regulated(const Dipole& dipole) {
  const int node = dipole.getBusIndex().value_or(0);
  for (int k = starts_[node]; k < starts_[node + 1]; ++k) {
    if (injections_[k].dipole != &dipole) continue;
    regulated_.insert(node);
    return &injections_[k];
  }
  return nullptr;
}

Complex LoadFlow::balance(int node) const {
  Complex supplied;
  for (int k = starts_[node]; k < starts_[node + 1]; ++k) {
    supplied += injections_[k].supplied(voltage(node));
  }
  return equations_.power[node] * network.Sbase - supplied;
}

void LoadFlow::restamp(const Branch& branch, const Stamp& former) {
  if (!branch.nodeOut) return;
  const Stamp present = branch.equivalent().stamp();
  const auto add = [this](int row, int column, Complex change) {
    if (row == 0 || column == 0 || change == 0.0) return;
    equations_.Y.values[*equations_.Y.place(row, column)] +=
        std::conj(no_load_[row]) * change * no_load_[column] * network.Zbase();
  };
  const int a = branch.nodeIn, c = *branch.nodeOut;
  add(a, a, present.aa - former.aa);
  add(a, c, present.ac - former.ac);
  add(c, a, present.ca - former.ca);
  add(c, c, present.cc - former.cc);
}

void LoadFlow::write_results() {
  std::vector<Complex> potentials(network.numNodes);
  for (int node = 1; node < network.numNodes; ++node) {
    potentials[node] =
        no_load_[node] * equations_.voltage[node] * (network.Ubase * 1000 / std::numbers::sqrt3);
  }
  network.setNodePotentials(std::move(potentials));
  for (const Injection& injection : injections_) {
    injection.dipole->setBusResults(results_of(injection));
  }
  network.converged = failure_.empty();
  network.iterations = corrections_;
  if (network.errorMessage.empty()) network.errorMessage = failure_;
}

BusValues LoadFlow::results_of(const Injection& injection) const {
  const int node = injection.node;
  const Complex phasor = no_load_[node] * equations_.voltage[node];
  Complex generated = injection.generated;
  Complex consumed = injection.consumed;
  const Complex following = injection.following.at(std::abs(phasor));
  if (injection.dipole->kind() == Kind::PQbus) {
    consumed -= following;
  } else {
    generated += following;
  }
  const Injection* leader = leader_[node];
  if (leader == &injection) {
    const Complex free = balance(node);
    generated += equations_.kind[node] == BusKind::Slack ? free : Complex(0, free.imag());
  }
  return {.V = leader ? leader->V.value_or(leader->dipole->V) : std::abs(phasor) * network.Ubase,
          .phase = std::arg(phasor),
          .Pgen = generated.real(),
          .Qgen = generated.imag(),
          .Pload = consumed.real(),
          .Qload = consumed.imag()};
}
