#include "circuit/network.h"

#include <algorithm>

#include "base/texts.h"

Dipole& Network::add(std::string type, std::optional<std::string> name) {
  const int number = static_cast<int>(dipoles_.size());
  Dipole& dipole = dipoles_.emplace_back(*this, number, std::move(type), std::move(name));
  networkComponents.push_back(&dipole);
  return dipole;
}

void Network::warnOnce(const std::string& text) {
  if (std::find(warnings.begin(), warnings.end(), text) == warnings.end()) warnings.push_back(text);
}

void Network::checkResults() {
  if (!errorMessage.empty()) return;
  for (const Dipole* dipole : networkComponents) {
    if (is_finite(dipole->I) && is_finite(dipole->U)) continue;
    errorMessage = texts::format("résultat hors limites (%s)", {dipole->nameOrNone()});
    return;
  }
}
