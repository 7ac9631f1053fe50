#include "circuit/equipment.h"

#include <limits>

#include "base/error.h"
#include "base/numbers.h"
#include "base/texts.h"
#include "circuit/network.h"

namespace equipment {

double number(const Dipole& dipole, std::string_view key, double otherwise) {
  const Value* value = dipole.extra.find(key);
  if (!value) return otherwise;
  auto number = value->number();
  if (const auto* text = value->get_if<std::string>()) number = numbers::parse(*text);
  if (!number) warn_unreadable(dipole, key, *value);
  return number && !std::isnan(*number) ? *number : otherwise;
}

void warn_unreadable(const Dipole& dipole, std::string_view key, const Value& value) {
  const auto* text = value.get_if<std::string>();
  if (!text || text->find_first_of("0123456789") == std::string::npos) return;
  dipole.network.warnOnce(
      texts::format("%s : %s = \"%s\" n'est pas un nombre (le séparateur décimal est le point) : "
                    "valeur ignorée",
                    {dipole.name.value_or(dipole.type()), key, *text}));
}

int whole(const Dipole& dipole, std::string_view key, int otherwise) {
  const double rounded = numbers::round(number(dipole, key, otherwise), 0);
  if (!(std::abs(rounded) <= std::numeric_limits<int>::max())) {
    throw overflow_error(
        texts::format("%s : %s infini ou trop grand", {dipole.nameOrNone(), std::string(key)}));
  }
  return static_cast<int>(rounded);
}

std::string text(const Dipole& dipole, std::string_view key, std::string_view otherwise) {
  const Value* value = dipole.extra.find(key);
  return value ? value->text() : std::string(otherwise);
}

std::string word(const Dipole& dipole, std::string_view key, std::string_view otherwise) {
  return texts::lower(text(dipole, key, otherwise));
}

std::string trimmed_word(const Dipole& dipole, std::string_view key) {
  return std::string(texts::trim(word(dipole, key)));
}

std::string label(const Dipole& dipole, std::string_view prefix) {
  if (dipole.name && !dipole.name->empty()) return *dipole.name;
  return std::string(prefix) + std::to_string(dipole.Id);
}

const Port& location(const Dipole& dipole) {
  const Port* terminal = dipole.shuntTerminal();
  return terminal ? *terminal : dipole.portIn;
}

std::optional<VarKind> var_kind(const Dipole& dipole) {
  if (!dipole.holdsVoltage()) return std::nullopt;
  const std::string word = trimmed_word(dipole, "derType");
  if (word == "statcom") return VarKind::statcom;
  if (word == "svc") return VarKind::svc;
  return std::nullopt;
}

std::optional<std::pair<double, double>> pair(const Dipole& dipole, std::string_view key) {
  const Value* value = dipole.extra.find(key);
  if (!value) return std::nullopt;
  if (const auto* list = value->get_if<Value::Numbers>(); list && list->size() >= 2) {
    return std::pair{(*list)[0], (*list)[1]};
  }
  const auto* text = value->get_if<std::string>();
  if (!text) return std::nullopt;
  std::string plain = *text;
  std::erase_if(plain, [](char c) { return c == '[' || c == ']'; });
  const auto pieces = texts::split(plain, ',');
  if (pieces.size() < 2) return std::nullopt;
  const auto first = numbers::parse(pieces[0]);
  const auto second = numbers::parse(pieces[1]);
  if (!first || !second) return std::nullopt;
  return std::pair{*first, *second};
}

std::string name_key(std::string_view name) {
  const auto number = numbers::parse(name);
  return number && !std::isnan(*number) ? numbers::shortest(*number + 0.0) : std::string(name);
}

}  // namespace equipment
