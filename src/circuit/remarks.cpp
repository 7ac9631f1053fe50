#include "circuit/remarks.h"

#include "base/texts.h"

void warn_of(Network& network, const char* text, std::vector<std::string> names) {
  if (names.empty()) return;
  network.warnings.push_back(texts::format(text, {texts::enumeration(std::move(names))}));
}
