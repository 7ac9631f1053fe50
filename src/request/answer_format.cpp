#include "request/answer_format.h"

#include <cmath>

#include "base/numbers.h"
#include "base/xml.h"

namespace answer_format {
namespace {

void append_start(std::string& answer, std::string_view tag) {
  answer += '<';
  answer += tag;
  answer += '>';
}

void append_end(std::string& answer, std::string_view tag) {
  answer += "</";
  answer += tag;
  answer += ">\n";
}

void append_fmt(std::string& answer, double x) {
  if (std::isfinite(x)) {
    numbers::append_significant(answer, x, 7);
  } else {
    answer += "0.0";
  }
}

template <class Number>
void append_list(std::string& answer, std::span<const Number> numbers) {
  answer += '[';
  for (const Number& x : numbers) {
    if (&x != numbers.data()) answer += ", ";
    append_fmt(answer, static_cast<double>(x));
  }
  answer += ']';
}

void append_value(std::string& answer, const Value& value) {
  if (const auto* numbers = value.get_if<Value::Numbers>()) {
    append_list<double>(answer, *numbers);
  } else if (const auto* integers = value.get_if<Value::Integers>()) {
    append_list<std::int64_t>(answer, *integers);
  } else {
    append_fmt(answer, value.number().value());
  }
}

}  // namespace

std::string num(double x) { return numbers::shortest(numbers::finite_or_zero(x)); }

std::string fmt(double x) {
  std::string text;
  append_fmt(text, x);
  return text;
}

std::string list(std::span<const double> numbers) {
  std::string text;
  append_list(text, numbers);
  return text;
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
  append_start(answer, tag);
  answer += text;
  append_end(answer, tag);
}

void append_number(std::string& answer, std::string_view tag, double x) {
  append_start(answer, tag);
  numbers::append_shortest(answer, numbers::finite_or_zero(x));
  append_end(answer, tag);
}

void append_named(std::string& answer, std::string_view tag, std::string_view name,
                  std::string_view text) {
  answer.append("<").append(tag).append(" name=\"").append(esc(name)).append("\">");
  answer += text;
  append_end(answer, tag);
}

void append_tags(std::string& answer, const Dipole& dipole) {
  for (const auto& [tag, value] : dipole.out_tags) {
    append_start(answer, tag);
    append_value(answer, value);
    append_end(answer, tag);
  }
}

}  // namespace answer_format
