#include "circuit/mutual.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/groups.h"
#include "base/numbers.h"
#include "base/texts.h"
#include "circuit/equipment.h"

namespace mutual {
namespace {

struct LineSection {
  const Dipole* dipole;
  std::pair<double, double> span;
};

struct Line {
  std::string name;  ///< as its first section writes it
  std::vector<LineSection> sections;
};

struct Place {
  const Branch* branch = nullptr;
  int sense = 0;
};

double overlap(std::pair<double, double> a, std::pair<double, double> b) {
  return std::min(a.second, b.second) - std::max(a.first, b.first);
}

/// Finds the coupled branches of one network.
class Resolver {
 public:
  Resolver(const Network& network, std::vector<std::string>& warnings)
      : warnings_(warnings), places_(place_of_each_dipole(network)) {
    for (const Dipole* dipole : network.networkComponents) {
      const Value* name = dipole->extra.find("lineId");
      if (!name) continue;
      const std::string key = equipment::name_key(name->text());
      Line& line = lines_[key];
      if (line.sections.empty()) line.name = name->text();
      line.sections.push_back({dipole, span(*dipole)});
      for (Coupling& coupling : parse_specs(equipment::text(*dipole, "mutual0"))) {
        if (coupling.Zm) {
          couplings_.emplace_back(key, std::move(coupling));
        } else {
          warnings_.push_back(texts::format(
              "couplage homopolaire %s – %s : impédance mutuelle illisible (le séparateur décimal "
              "est le point), couplage ignoré",
              {line.name, coupling.line}));
        }
      }
    }
  }

  std::vector<MutualPair> resolve() {
    std::set<std::pair<std::string, std::string>> seen;
    for (const auto& [key, coupling] : couplings_) {
      const std::string other_key = equipment::name_key(coupling.line);
      // The first item that couples two lines decides.
      if (key == other_key || !seen.insert(std::minmax(key, other_key)).second) continue;
      const Line& line = lines_.at(key);
      if (const Line* other = lines_.find(other_key)) {
        couple(line, *other, coupling);
      } else {
        warnings_.push_back(
            texts::format("couplage homopolaire %s – %s : ligne %s introuvable, couplage ignoré",
                          {line.name, coupling.line, coupling.line}));
      }
    }
    return std::move(pairs_);
  }

 private:
  static std::vector<Place> place_of_each_dipole(const Network& network) {
    std::vector<Place> places;
    for (const Branch& branch : network.branches) {
      for (const Branch::Link& link : branch.chain) {
        const auto number = static_cast<std::size_t>(link.dipole->number);
        if (places.size() <= number) places.resize(number + 1);
        places[number] = {&branch, link.sense};
      }
    }
    return places;
  }

  Place place(const Dipole& dipole) const {
    const auto number = static_cast<std::size_t>(dipole.number);
    return number < places_.size() ? places_[number] : Place{};
  }

  // The nodes at the start and at the end of a line; absent where a free end or a section outside
  // every branch hides them.
  std::pair<std::optional<int>, std::optional<int>> terminals(const Line& line) const {
    std::vector<LineSection> sections = line.sections;
    std::stable_sort(
        sections.begin(), sections.end(),
        [](const LineSection& a, const LineSection& b) { return a.span.first < b.span.first; });
    const Place first = place(*sections.front().dipole);
    const Place last = place(*sections.back().dipole);
    if (!first.branch || !last.branch) return {};
    return {first.sense > 0 ? first.branch->nodeIn : first.branch->nodeOut,
            last.sense > 0 ? last.branch->nodeOut : last.branch->nodeIn};
  }

  bool run_against_each_other(const Line& a, const Line& b, Sense sense) const {
    if (sense != Sense::by_terminals) return sense == Sense::opposite;
    const auto [start_a, end_a] = terminals(a);
    const auto [start_b, end_b] = terminals(b);
    return start_a && start_a == end_b && end_a == start_b && start_a != end_a;
  }

  void couple(const Line& a, const Line& b, const Coupling& coupling) {
    const bool against = run_against_each_other(a, b, coupling.sense);
    for (const LineSection& section_a : a.sections) {
      for (const LineSection& section_b : b.sections) {
        auto span_b = section_b.span;
        if (against) span_b = {1 - span_b.second, 1 - span_b.first};
        const double common = overlap(section_a.span, span_b);
        const Place place_a = place(*section_a.dipole);
        const Place place_b = place(*section_b.dipole);
        if (common <= 1e-12 || !place_a.branch || !place_b.branch) continue;
        if (!can_be_coupled(*place_a.branch) || !can_be_coupled(*place_b.branch)) {
          // A line that is switched off is no reason to warn.
          if (place_a.branch->equivalent().open || place_b.branch->equivalent().open) continue;
          warnings_.push_back(texts::format(
              "couplage homopolaire %s – %s : branche non couplable (transformateur, source ou "
              "impédance nulle), couplage ignoré",
              {a.name, coupling.line}));
          continue;
        }
        const double sign = (against ? -1 : 1) * place_a.sense * place_b.sense;
        pairs_.push_back({place_a.branch->branchNumber, place_b.branch->branchNumber,
                          sign * common * *coupling.Zm});
      }
    }
  }

  static bool can_be_coupled(const Branch& branch) {
    const Equivalent equivalent = branch.equivalent();
    return !equivalent.open && !equivalent.isIdeal() && !equivalent.hasCurrentSource &&
           !equivalent.hasRatio && !branch.isSelfLoop();
  }

  std::vector<std::string>& warnings_;
  std::vector<Place> places_;  ///< by number of the dipole
  OrderedMap<std::string, Line> lines_;
  std::vector<std::pair<std::string, Coupling>> couplings_;  ///< with the line that names them
  std::vector<MutualPair> pairs_;
};

}  // namespace

std::pair<double, double> span(const Dipole& section) {
  const auto ends = equipment::pair(section, "lineSpan");
  if (!ends) return {0, 1};
  return std::minmax(ends->first, ends->second);
}

std::vector<Coupling> parse_specs(std::string_view text) {
  std::vector<Coupling> couplings;
  for (const std::string_view item : texts::split(text, '|')) {
    const auto fields = texts::split(item, ';');
    const auto field = [&](std::size_t k) {
      return k < fields.size() ? texts::trim(fields[k]) : std::string_view{};
    };
    const auto ohms = [&](std::size_t k) {
      return field(k).empty() ? std::optional(0.0) : numbers::parse(field(k));
    };
    const auto Rm = ohms(1);
    const auto Xm = ohms(2);
    if (field(0).empty() || (Rm == 0.0 && Xm == 0.0)) continue;
    const std::string sense = texts::lower(field(3));
    couplings.push_back({std::string(field(0)),
                         Rm && Xm ? std::optional(Complex(*Rm, *Xm)) : std::nullopt,
                         sense == "same"       ? Sense::same
                         : sense == "opposite" ? Sense::opposite
                                               : Sense::by_terminals});
  }
  return couplings;
}

std::vector<MutualPair> resolve(const Network& network, std::vector<std::string>& warnings) {
  return Resolver(network, warnings).resolve();
}

std::vector<MutualPair> solvable(const std::vector<MutualPair>& pairs,
                                 const std::vector<Equivalent>& equivalents,
                                 std::vector<std::string>& warnings) {
  Groups groups(static_cast<int>(equivalents.size()));
  for (const MutualPair& pair : pairs) groups.join(pair.branch_a, pair.branch_b);
  struct Group {
    int size = 0;
    std::vector<Entry<Complex>> Z;
    bool is_solvable = false;
  };
  std::map<int, Group> found;
  std::vector<int> places(equivalents.size(), -1);
  for (const auto& [a, b, Zm] : pairs) {
    Group& group = found[groups.of(a)];
    for (const int branch : {a, b}) {
      if (places[branch] >= 0) continue;
      places[branch] = group.size++;
      group.Z.push_back({places[branch], places[branch], equivalents[branch].Zref});
    }
    group.Z.push_back({places[a], places[b], Zm});
    group.Z.push_back({places[b], places[a], Zm});
  }
  for (auto& [number, group] : found) {
    constexpr double singular = 1e12;
    const SparseMatrix<Complex> Z(group.size, group.Z);
    SparseSolver<Complex> solver(Z);
    group.is_solvable = solver.factor(Z) && !solver.condition_exceeds(singular, Z);
    if (group.is_solvable) continue;
    warnings.push_back("couplage mutuel : matrice des impédances singulière, couplage ignoré");
  }
  std::vector<MutualPair> kept;
  std::ranges::copy_if(pairs, std::back_inserter(kept), [&](const MutualPair& pair) {
    return found[groups.of(pair.branch_a)].is_solvable;
  });
  return kept;
}

void add_induced_voltage(const Branch& branch, Complex Vin, Complex Vout) {
  const auto length = [](const Dipole& dipole) {
    if (!dipole.extra.contains("lineId")) return 0.0;
    const auto [start, end] = span(dipole);
    return end - start;
  };
  Complex induced = Vin - Vout;
  double total = 0;
  for (const Branch::Link& link : branch.chain) {
    induced -= static_cast<double>(link.sense) * link.dipole->U;
    total += length(*link.dipole);
  }
  if (!(total > 0)) return;
  for (const Branch::Link& link : branch.chain) {
    link.dipole->U += link.sense * length(*link.dipole) / total * induced;
  }
}

void enable(Network& network, std::vector<std::string>& warnings) {
  const bool wanted =
      std::any_of(network.networkComponents.begin(), network.networkComponents.end(),
                  [](const Dipole* dipole) { return dipole->extra.contains("mutual0"); });
  if (!wanted) return;
  network.mutualResolver = [&warnings](Network& built) { return resolve(built, warnings); };
}

}  // namespace mutual
