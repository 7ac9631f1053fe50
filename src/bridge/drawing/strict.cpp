#include "bridge/drawing/strict.h"

#include <cmath>

#include "base/error.h"
#include "base/numbers.h"
#include "base/texts.h"

namespace strict {
namespace {

double to_number(const Value& value, const std::string& what) {
  const auto* text = value.get_if<std::string>();
  const auto number = text ? numbers::parse(*text) : value.number();
  if (number && !std::isnan(*number)) return *number;
  throw value_error(texts::format("%s illisible : '%s'", {what, value.text()}));
}

bool is_blank(const Value* value) {
  const auto* text = value ? value->get_if<std::string>() : nullptr;
  return !value || (text && text->empty());
}

}  // namespace

double number(const Request& request, std::string_view tag, double otherwise) {
  return to_number(request.header(tag, otherwise), std::string(tag));
}

std::string text(const Request& request, std::string_view tag, std::string_view otherwise) {
  const std::string_view written = texts::trim(request.root().child(tag).text());
  return std::string(written.empty() ? otherwise : written);
}

double number(const Dipole& dipole, std::string_view key, double otherwise) {
  const Value* value = dipole.extra.find(key);
  return value ? to_number(*value, dipole.described() + " : " + std::string(key)) : otherwise;
}

double state_of_charge(const Dipole& dipole, std::string_view key, double otherwise) {
  const double soc = number(dipole, key, otherwise);
  if (soc >= 0 && soc <= 1) return soc;
  throw value_error(
      texts::format("%s : état de charge %s hors de [0, 1]", {dipole.described(), key}));
}

std::optional<double> number_if_set(const Dipole& dipole, std::string_view key) {
  if (is_blank(dipole.extra.find(key))) return std::nullopt;
  const double value = number(dipole, key, 0);
  return value == 0 ? std::nullopt : std::optional(value);
}

bool truth(const Dipole& dipole, std::string_view key, bool otherwise) {
  const Value* value = dipole.extra.find(key);
  if (!value) return otherwise;
  return !is_blank(value) && value->number() != 0.0;
}

}  // namespace strict
