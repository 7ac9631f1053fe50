#include "circuit/network.h"

#include "base/texts.h"

Dipole& Network::add(std::string type, std::optional<std::string> name) {
  const int number = static_cast<int>(networkComponents.size());
  Dipole& dipole = dipoles_.emplace_back(*this, number, std::move(type), std::move(name));
  networkComponents.push_back(&dipole);
  return dipole;
}

void Network::warnOnce(const std::string& text) {
  for (; known_ < warnings.size(); ++known_) known_warnings_.insert(warnings[known_]);
  if (!known_warnings_.contains(text)) warnings.push_back(text);
}

void Network::checkResults() {
  if (!errorMessage.empty()) return;
  for (const Dipole* dipole : networkComponents) {
    if (is_finite(dipole->I) && is_finite(dipole->U)) continue;
    errorMessage = texts::format("résultat hors limites (%s)", {dipole->described()});
    return;
  }
}
