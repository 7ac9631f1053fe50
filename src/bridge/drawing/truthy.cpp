#include "bridge/drawing/truthy.h"

#include <algorithm>

#include "base/texts.h"
#include "circuit/equipment.h"

bool truthy(const Value& value, bool otherwise) {
  if (value.empty()) return otherwise;
  const std::string text = texts::lower(value.text());
  constexpr std::string_view yes[] = {"true", "1", "1.0", "oui", "yes"};
  return std::ranges::find(yes, texts::trim(text)) != std::end(yes);
}

bool truthy(Network& network, std::string_view what, const Value& value, bool otherwise) {
  if (value.empty()) return otherwise;
  const std::string text = texts::lower(value.text());
  equipment::warn_unknown(network, what, texts::trim(text),
                          {"true", "1", "1.0", "oui", "yes", "false", "0", "0.0", "non", "no"});
  return truthy(value);
}
