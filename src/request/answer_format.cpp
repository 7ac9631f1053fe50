#include "request/answer_format.h"

#include <cmath>

#include "base/numbers.h"
#include "base/xml.h"

namespace answer_format {
namespace {

std::string tag_text(const Value& value) {
  if (const auto* numbers = value.get_if<Value::Numbers>()) return list(*numbers);
  if (const auto* integers = value.get_if<Value::Integers>()) {
    return list(Value::Numbers(integers->begin(), integers->end()));
  }
  return fmt(value.number().value());
}

}  // namespace

std::string num(double x) { return numbers::shortest(numbers::finite_or_zero(x)); }

std::string fmt(double x) { return std::isfinite(x) ? numbers::significant(x, 7) : "0.0"; }

std::string list(std::span<const double> numbers) {
  std::string text = "[";
  for (const double x : numbers) {
    if (text.size() > 1) text += ", ";
    text += fmt(x);
  }
  return text += "]";
}

std::string esc(std::string_view text) {
  std::string escaped;
  for (const char character : xml::escape(text)) {
    if (character == '"') {
      escaped += "&quot;";
    } else {
      escaped += character;
    }
  }
  return escaped;
}

std::string element(std::string_view tag, std::string_view text) {
  std::string result;
  append_line(result, tag, text);
  result.pop_back();
  return result;
}

void append_line(std::string& answer, std::string_view tag, std::string_view text) {
  answer.append("<").append(tag).append(">").append(text);
  answer.append("</").append(tag).append(">\n");
}

void append_named(std::string& answer, std::string_view tag, std::string_view name,
                  std::string_view text) {
  answer.append("<").append(tag).append(" name=\"").append(esc(name)).append("\">");
  answer.append(text).append("</").append(tag).append(">\n");
}

std::string dipole_tags(const Dipole& dipole) {
  std::string lines;
  for (const auto& [tag, value] : dipole.out_tags) append_line(lines, tag, tag_text(value));
  return lines;
}

}  // namespace answer_format
