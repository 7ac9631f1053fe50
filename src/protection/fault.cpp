#include "protection/fault.h"

#include <algorithm>

#include "circuit/equipment.h"
#include "circuit/parts.h"

namespace protection {

Fault::Fault(const Network& network, const ShortCircuitResult& computed,
             const ElementValues& values)
    : result(computed),
      network_(network),
      values_(values),
      faulted_(network.findPort(computed.fault_port)),
      is_at_fault_(terminals_at_fault()) {
  ContactDistances distances(network);
  lines_ = find_lines(network, distances);
  for (const Dipole* dipole : network.networkComponents) {
    const auto enter = [dipole](Groups& groups, const std::string& name) {
      if (!name.empty()) groups[equipment::name_key(name)].push_back(dipole);
    };
    enter(transformers_, equipment::text(*dipole, "trafoName"));
    enter(named_, dipole->name.value_or(""));
  }
  for (auto& [name, elements] : transformers_) {
    std::stable_sort(elements.begin(), elements.end(),
                     [](const Dipole* a, const Dipole* b) { return a->Id < b->Id; });
  }
}

std::vector<char> Fault::terminals_at_fault() const {
  const std::size_t terminals = 2 * network_.networkComponents.size();
  std::vector<char> found(terminals, false);
  if (!faulted_) return found;
  ::Groups points = parts(network_, [](const Dipole& dipole) {
    return dipole.type() == "Amperemeter" && dipole.portIn.numNode != 0 &&
           dipole.portOut.numNode != 0;
  });
  const int faulted = points.of(place(*faulted_));
  for (std::size_t k = 0; k < terminals; ++k) found[k] = points.of(static_cast<int>(k)) == faulted;
  return found;
}

bool Fault::is_at(const Port& terminal) const { return is_at_fault_[place(terminal)]; }

const Line* Fault::line(std::string_view name) const {
  return lines_.find(equipment::name_key(name));
}

bool Fault::feeds(Complex current, const Port& terminal, double current_of_fault) const {
  const double levels = faulted_ ? network_.Un(terminal) / network_.Un(*faulted_) : 1;
  return current_of_fault > 0 && std::abs(current) * levels > 1e-5 * current_of_fault;
}

const Fault::Dipoles& Fault::transformer(std::string_view name) const {
  const Dipoles& elements = group(transformers_, name);
  return elements.empty() ? group(named_, name) : elements;
}

const Fault::Dipoles& Fault::group(const Groups& groups, std::string_view name) {
  static const Dipoles none;
  const auto found = groups.find(equipment::name_key(name));
  return found == groups.end() ? none : found->second;
}

}  // namespace protection
