#include "circuit/levels.h"

#include <algorithm>

#include "base/groups.h"
#include "circuit/contacts.h"
#include "circuit/parts.h"
#include "nodal/no_load.h"

double level_ratio(const Dipole& dipole) {
  if (dipole.extra.empty()) return 1;
  const double own = std::abs(dipole_ratio(dipole)) / dipole.tap;
  return same_level(own) ? 1 : own;
}

namespace {

// A slack may hold 64.5 kV where 63 kV are nominal, and so may all behind it. Of what is joined,
// the level nearest to the base is the base, and the ratios say what the others are.
void settle(std::vector<double>& levels, const std::vector<Joint>& joints, double base) {
  Groups parts(static_cast<int>(levels.size()));
  for (const Joint& joint : joints) parts.join(joint.a, joint.b);
  const auto distance = [base](double level) { return std::abs(std::log(level / base)); };
  std::vector<double> nearest(levels.size(), INF);  // by part
  for (std::size_t k = 0; k < levels.size(); ++k) {
    double& found = nearest[parts.of(static_cast<int>(k))];
    if (levels[k] > 0 && distance(levels[k]) < distance(found)) found = levels[k];
  }
  for (std::size_t k = 0; k < levels.size(); ++k) {
    const double found = nearest[parts.of(static_cast<int>(k))];
    if (same_level(found / base)) levels[k] *= base / found;
  }
}

}  // namespace

void Network::setKnownLevel(const Port& port, double voltage) {
  known_level_ = {&port, voltage};
  levels_.reset();
}

const std::vector<double>& Network::levels() const {
  if (!levels_) levels_ = find_levels();
  return *levels_;
}

double Network::nominal_voltage(int junction) const {
  const double level = levels()[junction];
  if (level == 0 || same_level(level / Ubase)) return Ubase;
  const bool is_known = known_level_ && same_level(level / known_level_->second);
  return is_known ? known_level_->second : level;
}

double Network::Un(int node) const {
  return levels().empty() ? Ubase : nominal_voltage(node_junctions_[node]);
}

double Network::Un(const Port& port) const {
  return levels().empty() ? Ubase : nominal_voltage(port.junction_);
}

bool Network::isBaseALevel() const {
  const auto is_base = [this](double level) { return same_level(level / Ubase); };
  return levels().empty() || std::ranges::any_of(levels(), is_base);
}

// Levels are those of a network in which the ratios between them are all there is. An open element
// has the same level at both ends, but gives way where others say something else.
std::vector<double> Network::find_levels() const {
  std::vector<Held> sources;
  const auto add_source = [&](int junction, double voltage) {
    sources.push_back({junction, same_level(voltage / Ubase) ? Ubase : voltage});
  };
  if (known_level_) add_source(known_level_->first->junction_, known_level_->second);
  for (const Kind kind : {Kind::SlackBus, Kind::PVbus}) {
    for (const auto& [dipole, node] : busDipoles) {
      if (dipole->kind() == kind && dipole->V > 0 && std::isfinite(dipole->V))
        add_source(node_junctions_[node], dipole->V);
    }
  }
  const auto differs = [this](const Held& source) { return source.voltage != Ubase; };
  bool is_one_level = std::ranges::none_of(sources, differs);
  for (std::size_t k = 0; is_one_level && k < networkComponents.size(); ++k) {
    if (k + Dipole::ahead < networkComponents.size())
      networkComponents[k + Dipole::ahead]->prefetch();
    is_one_level = level_ratio(*networkComponents[k]) == 1;
  }
  if (is_one_level) return {};

  std::vector<Joint> joints;
  const int neutral = node_junctions_.front();
  // Elements of several levels may share a meter on the neutral.
  const std::vector<char> earthed = earthed_terminals(*this, &Dipole::isBus);
  for (const Dipole* dipole : networkComponents) {
    const int in = dipole->portIn.junction_, out = dipole->portOut.junction_;
    if (earthed[place(dipole->portIn)] || earthed[place(dipole->portOut)]) continue;
    constexpr double open = 1e-6;
    joints.push_back({in, out, level_ratio(*dipole), is_inf(dipole->Z()) ? open : 1.0});
  }
  for (const int junction : node_junctions_) {
    if (junction != neutral) add_source(junction, Ubase);
  }
  const int size = static_cast<int>(junctions_.size());
  std::vector<double> levels;
  for (const Complex level : no_load_voltages(size, joints, sources)) {
    levels.push_back(std::abs(level));
  }
  settle(levels, joints, Ubase);
  return levels;
}

std::vector<Complex> Network::noLoadVoltages(int node, Complex voltage) const {
  if (!hasTransformers) return spread(node, voltage);
  std::vector<Joint> joints;
  for (const Branch& branch : branches) {
    if (branch.nodeIn == 0 || branch.nodeOut.value_or(0) == 0) continue;
    const Equivalent equivalent = branch.equivalent();
    if (equivalent.open || equivalent.hasCurrentSource) continue;
    joints.push_back({branch.nodeIn, *branch.nodeOut, equivalent.ratio, equivalent.Yeq()});
  }
  return no_load_voltages(numNodes, joints, {{node, voltage}});
}

// Without transformers all that conducts has the same voltage.
std::vector<Complex> Network::spread(int node, Complex voltage) const {
  std::vector<Complex> voltages(numNodes);
  std::vector<int> reached;
  reached.reserve(numNodes);
  reached.push_back(node);
  voltages[node] = voltage;
  for (std::size_t k = 0; k < reached.size(); ++k) {
    const int from = reached[k];
    for (int place = admittanceMatrix.starts[from]; place < admittanceMatrix.starts[from + 1];
         ++place) {
      const int to = admittanceMatrix.rows[place];
      if (to == 0 || voltages[to] != 0.0) continue;
      voltages[to] = voltage;
      reached.push_back(to);
    }
  }
  return voltages;
}
