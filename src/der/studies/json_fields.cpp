#include "der/studies/json_fields.h"

#include <cmath>
#include <limits>

#include "base/numbers.h"
#include "base/texts.h"

namespace der::fields {
namespace {

// A number with the imaginary unit behind it, such as "8+3j".
std::optional<Complex> parse_complex(std::string_view text) {
  text = texts::trim(text);
  if (texts::has_space(text)) return std::nullopt;
  if (!text.ends_with('j') && !text.ends_with('J')) return numbers::parse(text);
  text.remove_suffix(1);
  std::size_t start = text.find_last_of("+-");
  while (start != std::string_view::npos && start > 0 && (text[start - 1] | 0x20) == 'e') {
    start = text.find_last_of("+-", start - 1);  // the sign of an exponent
  }
  if (start == std::string_view::npos) start = 0;
  std::string imaginary(text.substr(start));
  if (imaginary.empty() || imaginary == "+" || imaginary == "-") imaginary += '1';
  const auto re = start > 0 ? numbers::parse(text.substr(0, start)) : 0.0;
  const auto im = numbers::parse(imaginary);
  if (!re || !im) return std::nullopt;
  return Complex(*re, *im);
}

}  // namespace

Error wrong_type(const Entry& entry, const std::string& expected) {
  constexpr std::size_t shown = 40;
  std::string value = json::write(entry.value);
  if (value.size() > shown) value = texts::valid_utf8(value.substr(0, shown)) + "…";
  return type_error(std::string(entry.name) + " : " + expected + " au lieu de " + value);
}

const json::Array& list_of(const Entry& entry) {
  if (const auto* list = entry.value.get_if<json::Array>()) return *list;
  throw wrong_type(entry, "liste attendue");
}

const json::Object& mapping_of(const Entry& entry) {
  if (const auto* object = entry.value.get_if<json::Object>()) return *object;
  throw Error(ErrorKind::other, "AttributeError", wrong_type(entry, "objet attendu").what());
}

const json::Object& object_of(const Entry& entry) {
  if (const auto* object = entry.value.get_if<json::Object>()) return *object;
  throw wrong_type(entry, "objet attendu");
}

void read(const Entry& entry, bool& member) {
  const auto number = entry.value.number();
  if (!number) throw wrong_type(entry, "true ou false attendu");
  member = *number != 0;
}

void read(const Entry& entry, double& member) {
  const auto number = entry.value.number();
  if (!number) throw wrong_type(entry, "nombre attendu");
  member = *number;
}

void read(const Entry& entry, int& member) {
  const auto number = entry.value.number();
  if (!number || std::trunc(*number) != *number) throw wrong_type(entry, "entier attendu");
  if (std::abs(*number) > std::numeric_limits<int>::max()) {
    throw overflow_error(std::string(entry.name) + " : entier trop grand");
  }
  member = static_cast<int>(*number);
}

void read(const Entry& entry, std::string& member) {
  const auto* text = entry.value.get_if<std::string>();
  if (!text) throw wrong_type(entry, "texte attendu");
  member = *text;
}

void read(const Entry& entry, Complex& member) {
  if (const auto* pair = entry.value.get_if<json::Array>()) {
    if (pair->empty())
      throw index_error(std::string(entry.name) + " : nombre complexe sans valeur");
    double re = 0;
    double im = 0;
    read({entry.name, pair->front()}, re);
    if (pair->size() > 1) read({entry.name, (*pair)[1]}, im);
    member = {re, im};
  } else if (const auto* text = entry.value.get_if<std::string>()) {
    const auto value = parse_complex(*text);
    if (!value) throw value_error(std::string(entry.name) + " : nombre illisible '" + *text + "'");
    member = *value;
  } else {
    double re = 0;
    read(entry, re);
    member = re;
  }
}

void read(const Entry& entry, PhaseMatrix& member) {
  const json::Array& rows = list_of(entry);
  bool square = rows.size() == 3;
  for (std::size_t row = 0; square && row < 3; ++row) {
    const json::Array& values = list_of({entry.name, rows[row]});
    square = values.size() == 3;
    for (std::size_t column = 0; square && column < 3; ++column) {
      read({entry.name, values[column]}, member(row, column));
    }
  }
  if (!square) throw value_error(std::string(entry.name) + " : matrice 3 x 3 attendue");
}

void read(const Entry& entry, Curve& member) {
  member.clear();
  for (const json::Value& point : list_of(entry)) {
    const json::Array& pair = list_of({entry.name, point});
    if (pair.size() < 2) throw index_error(std::string(entry.name) + " : point sans valeur");
    CurvePoint& last = member.emplace_back();
    read({entry.name, pair[0]}, last.v);
    read({entry.name, pair[1]}, last.value);
  }
}

void read(const Entry& entry, Zip& member) {
  const json::Array& shares = list_of(entry);
  if (shares.size() != 3) throw value_error(std::string(entry.name) + " : trois parts attendues");
  read({entry.name, shares[0]}, member.z);
  read({entry.name, shares[1]}, member.i);
  read({entry.name, shares[2]}, member.p);
}

void read(const Entry& entry, std::vector<double>& member) {
  const json::Array& values = list_of(entry);
  member.clear();
  member.reserve(values.size());
  for (const json::Value& value : values) {
    const auto* text = value.get_if<std::string>();
    const auto number = text ? numbers::parse(*text) : value.number();
    if (text && !number) {
      throw value_error(std::string(entry.name) + " : nombre illisible '" + *text + "'");
    }
    if (!number) throw wrong_type({entry.name, value}, "nombre attendu");
    member.push_back(*number);
  }
}

void read(const Entry& entry, std::vector<std::vector<double>>& member) {
  member.clear();
  for (const json::Value& row : list_of(entry)) read({entry.name, row}, member.emplace_back());
}

}  // namespace der::fields
