#include "circuit/equipment.h"

#include <algorithm>
#include <limits>

#include "base/error.h"
#include "base/numbers.h"
#include "base/texts.h"
#include "base/unknown_word.h"
#include "circuit/network.h"

namespace equipment {
namespace {

// Warns of a value with digits that its reader can't take, and says what comes of it.
void warn(const Dipole& dipole, std::string_view key, const Value& value, std::string_view fault,
          std::string_view effect) {
  const std::string text = value.text();
  if (text.find_first_of("0123456789") == std::string::npos) return;
  dipole.network.warnOnce(
      texts::format("%s : %s = \"%s\" %s (le séparateur décimal est le point) : %s",
                    {dipole.described(), key, text, fault, effect}));
}

// As many numbers as stand at the front of a list, or of a text with or without brackets.
Value::Numbers numbers_of(const Value& value) {
  if (const auto* list = value.get_if<Value::Numbers>()) return *list;
  Value::Numbers found;
  const auto* text = value.get_if<std::string>();
  if (!text) return found;
  std::string plain = *text;
  std::erase_if(plain, [](char c) { return c == '[' || c == ']'; });
  for (const std::string_view piece : texts::split(plain, ',')) {
    const auto number = numbers::parse(piece);
    if (!number) break;
    found.push_back(*number);
  }
  return found;
}

}  // namespace

double number(const Dipole& dipole, std::string_view key, double otherwise) {
  const Value* value = dipole.extra.find(key);
  if (!value) return otherwise;
  auto number = value->number();
  if (const auto* text = value->get_if<std::string>()) number = numbers::parse(*text);
  if (!number) warn_unreadable(dipole, key, *value);
  return number && !std::isnan(*number) ? *number : otherwise;
}

void warn_unreadable(const Dipole& dipole, std::string_view key, const Value& value,
                     std::string_view effect) {
  warn(dipole, key, value, "n'est pas un nombre", effect);
}

void warn_unknown(const Dipole& dipole, std::string_view key, std::string_view word,
                  const Words& known) {
  if (word.empty() || std::ranges::find(known, word) != known.end()) return;
  warn_unknown(dipole.network, texts::format("%s : %s", {dipole.described(), key}), word, known);
}

void warn_unknown(Network& network, std::string_view what, std::string_view word,
                  const Words& known) {
  if (word.empty() || std::ranges::find(known, word) != known.end()) return;
  network.warnOnce(unknown_word(what, word, known));
}

int whole(const Dipole& dipole, std::string_view key, int otherwise) {
  const double rounded = numbers::round(number(dipole, key, otherwise), 0);
  if (!(std::abs(rounded) <= std::numeric_limits<int>::max())) {
    throw overflow_error(
        texts::format("%s : %s infini ou trop grand", {dipole.described(), std::string(key)}));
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

bool carries_faults_only(const Dipole& dipole) {
  if (dipole.kind() != Kind::PQbus) return false;
  const std::string type = word(dipole, "derType");
  return type == "earthing" || type == "arrester";
}

const Words& der_types(const Dipole& bus) {
  static const Words of_loads = {"capbank", "motor", "im", "induction", "earthing", "arrester",
                                 "ev",      "dfig",  "pv", "wind",      "bess",     "diesel"};
  static const Words of_generators = {"statcom", "svc", "dfig", "pv", "wind", "bess", "diesel"};
  static const Words of_slack = {"grid", "diesel", "statcom", "svc", "dfig", "pv", "wind", "bess"};
  return bus.kind() == Kind::PQbus   ? of_loads
         : bus.kind() == Kind::PVbus ? of_generators
                                     : of_slack;
}

std::string der_type(const Dipole& bus, std::string_view otherwise) {
  std::string type = text(bus, "derType", otherwise);
  warn_unknown(bus, "derType", type, der_types(bus));
  return type;
}

std::string switch_kind(const Dipole& dipole) {
  std::string kind = word(dipole, "swKind", "switch");
  warn_unknown(dipole, "swKind", kind, {"switch", "breaker", "recloser", "fuse"});
  return kind;
}

std::optional<VarKind> var_kind(const Dipole& dipole) {
  if (!dipole.holdsVoltage()) return std::nullopt;
  const std::string word = trimmed_word(dipole, "derType");
  if (word == "statcom") return VarKind::statcom;
  if (word == "svc") return VarKind::svc;
  return std::nullopt;
}

Pair pair(const Dipole& dipole, std::string_view key) {
  const Value* value = dipole.extra.find(key);
  return value ? pair(dipole, key, *value) : std::nullopt;
}

Pair pair(const Dipole& dipole, std::string_view key, const Value& value) {
  const Value::Numbers numbers = numbers_of(value);
  const bool enough = numbers.size() >= 2;
  if (numbers.size() != 2) {
    warn(dipole, key, value, "n'est pas une paire de nombres",
         enough ? "seuls les deux premiers comptent" : "valeur ignorée");
  }
  return enough ? Pair({numbers[0], numbers[1]}) : std::nullopt;
}

std::string name_key(std::string_view name) {
  const auto number = numbers::parse(name);
  return number && !std::isnan(*number) ? numbers::shortest(*number + 0.0) : std::string(name);
}

}  // namespace equipment
