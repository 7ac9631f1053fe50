#include "bridge/drawing/truthy.h"

#include <algorithm>

#include "base/texts.h"

bool truthy(const Value& value, bool otherwise) {
  if (value.empty()) return otherwise;
  const std::string text = texts::lower(value.text());
  constexpr std::string_view yes[] = {"true", "1", "1.0", "oui", "yes"};
  return std::ranges::find(yes, texts::trim(text)) != std::end(yes);
}
