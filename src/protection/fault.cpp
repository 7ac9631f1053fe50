#include "protection/fault.h"

#include <algorithm>

#include "circuit/equipment.h"
#include "circuit/lines.h"

namespace protection {

Fault::Fault(const Network& network, const ShortCircuitResult& computed,
             const ElementValues& values)
    : result(computed), values_(values), place_(network.findPort(computed.fault_port)) {
  for (const Dipole* dipole : network.networkComponents) {
    const auto enter = [dipole](Groups& groups, const std::string& name) {
      if (!name.empty()) groups[equipment::name_key(name)].push_back(dipole);
    };
    enter(lines_, equipment::text(*dipole, "lineId"));
    enter(transformers_, equipment::text(*dipole, "trafoName"));
    enter(named_, dipole->name.value_or(""));
  }
  for (auto& [name, sections] : lines_) {
    std::stable_sort(sections.begin(), sections.end(), [](const Dipole* a, const Dipole* b) {
      return line_span(*a).first < line_span(*b).first;
    });
  }
  for (auto& [name, elements] : transformers_) {
    std::stable_sort(elements.begin(), elements.end(),
                     [](const Dipole* a, const Dipole* b) { return a->Id < b->Id; });
  }
}

bool Fault::is_at(const Port& terminal) const {
  return place_ && place_->isConnectedToPort(terminal);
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
