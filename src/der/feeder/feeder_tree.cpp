#include "der/feeder/feeder_tree.h"

#include "der/feeder/result.h"

namespace der {
namespace {

struct Ends {
  int frm;
  int to;
};

std::vector<Ends> ends_of(const Feeder& feeder, const std::vector<FeederTree::Branch>& branches) {
  std::vector<Ends> ends;
  ends.reserve(branches.size());
  BusFinder frm_buses(feeder);
  BusFinder to_buses(feeder);
  const auto add = [&](const auto* branch) {
    const auto end = [branch](BusFinder& buses, const std::string& name) {
      if (const auto bus = buses.find(name)) return *bus;
      throw LoadFlowError("branche " + branch->frm + "-" + branch->to + " : noeud " + name +
                          " inconnu");
    };
    const int frm = end(frm_buses, branch->frm);
    ends.push_back({frm, end(to_buses, branch->to)});
  };
  for (const FeederTree::Branch& branch : branches) std::visit(add, branch);
  return ends;
}

/// The branches at each bus, in their order.
class Adjacency {
 public:
  Adjacency(int buses, const std::vector<Ends>& ends) : starts_(buses + 1), list_(2 * ends.size()) {
    for (const auto& [frm, to] : ends) {
      ++starts_[frm];
      ++starts_[to];
    }
    int sum = 0;
    for (int& start : starts_) start = sum += start;
    for (int k = static_cast<int>(ends.size()) - 1; k >= 0; --k) {
      list_[--starts_[ends[k].to]] = k;
      list_[--starts_[ends[k].frm]] = k;
    }
  }

  const int* begin(int bus) const { return list_.data() + starts_[bus]; }
  const int* end(int bus) const { return list_.data() + starts_[bus + 1]; }

 private:
  std::vector<int> starts_;
  std::vector<int> list_;
};

// Throws a LoadFlowError that names the buses without supply, when there are any.
template <class IsFed>
void require_supply(const std::vector<std::string>& buses, IsFed is_fed) {
  std::string unfed;
  for (std::size_t bus = 0; bus < buses.size(); ++bus) {
    if (!is_fed(bus)) unfed += (unfed.empty() ? "'" : ", '") + buses[bus] + "'";
  }
  if (!unfed.empty()) throw LoadFlowError("noeuds non alimentés : [" + unfed + "]");
}

// A matrix that has impedance for some phases only leaves out the conductors of the others; one
// without any is a line without impedance.
PhaseMask conductors_of(const Line& line) {
  PhaseMask mask = mask_of(line.phases);
  if (line.z == PhaseMatrix()) return mask;
  for (int phase = 0; phase < 3; ++phase) mask[phase] &= line.z(phase, phase) != 0.0;
  return mask;
}

}  // namespace

FeederTree::FeederTree(const Feeder& feeder) {
  const int n = static_cast<int>(feeder.buses.size());
  names.reserve(n);
  for (const auto& [name, bus] : feeder.buses) names.push_back(name);
  const auto source = feeder.buses.place(feeder.source);
  if (!source) throw LoadFlowError("noeud source " + feeder.source + " inconnu");

  branches.reserve(feeder.lines.size() + feeder.transformers.size());
  for (const Line& line : feeder.lines) branches.emplace_back(&line);
  for (const Transformer& transformer : feeder.transformers) branches.emplace_back(&transformer);
  if (branches.size() + 1 != feeder.buses.size()) {
    throw LoadFlowError("réseau non radial : " + std::to_string(branches.size()) +
                        " branches pour " + std::to_string(n) + " noeuds (il en faut n - 1 ; " +
                        "ouvrir les boucles)");
  }
  const std::vector<Ends> ends = ends_of(feeder, branches);
  const Adjacency adjacency(n, ends);

  parent.resize(n);
  parent_branch.resize(n);
  order.reserve(n);
  order.push_back(static_cast<int>(*source));
  std::vector<bool> reached(n);
  reached[order.front()] = true;
  for (std::size_t next = 0; next < order.size(); ++next) {
    const int bus = order[next];
    for (const int* k = adjacency.begin(bus); k != adjacency.end(bus); ++k) {
      const int far = ends[*k].frm == bus ? ends[*k].to : ends[*k].frm;
      if (reached[far]) continue;
      const auto* transformer = std::get_if<const Transformer*>(&branches[*k]);
      if (transformer && ends[*k].frm != bus) {
        const std::string& name = (*transformer)->name;
        throw LoadFlowError("transformateur " + (name.empty() ? (*transformer)->frm : name) +
                            " alimenté par son secondaire");
      }
      reached[far] = true;
      parent[far] = bus;
      parent_branch[far] = *k;
      order.push_back(far);
    }
  }
  require_supply(names, [&](std::size_t bus) { return reached[bus]; });
  find_phases(feeder);
  require_supply(names, [&](std::size_t bus) { return phases[bus] != PhaseMask(); });
}

void FeederTree::find_phases(const Feeder& feeder) {
  phases.reserve(names.size());
  for (const auto& [name, bus] : feeder.buses) phases.push_back(mask_of(bus.phases));
  for (const int bus : order) {
    if (!parent[bus]) continue;
    const auto* line = std::get_if<const Line*>(&branches[*parent_branch[bus]]);
    const PhaseMask conductors = line ? conductors_of(**line) : PhaseMask{true, true, true};
    for (int phase = 0; phase < 3; ++phase) {
      phases[bus][phase] &= conductors[phase] && phases[*parent[bus]][phase];
    }
  }
}

std::string name_of(const FeederTree::Branch& branch) {
  return std::visit([](const auto* b) { return b->name.empty() ? b->frm + "-" + b->to : b->name; },
                    branch);
}

}  // namespace der
