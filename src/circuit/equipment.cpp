#include "circuit/equipment.h"

#include "base/numbers.h"
#include "base/texts.h"

namespace equipment {

double number(const Dipole& dipole, std::string_view key, double otherwise) {
  const Value* value = dipole.extra.find(key);
  if (!value) return otherwise;
  auto number = value->number();
  if (const auto* text = value->get_if<std::string>()) number = numbers::parse(*text);
  return number && !std::isnan(*number) ? *number : otherwise;
}

std::string text(const Dipole& dipole, std::string_view key, std::string_view otherwise) {
  const Value* value = dipole.extra.find(key);
  return value ? value->text() : std::string(otherwise);
}

std::string word(const Dipole& dipole, std::string_view key, std::string_view otherwise) {
  return texts::lower(text(dipole, key, otherwise));
}

}  // namespace equipment
