/*
 * Converts a Value to a number or to words according to the alternative it holds. `text` visits it
 * with InWords, whose overloads pass lists on to `bracketed`.
 */
#include "base/value.h"

#include "base/numbers.h"

namespace {

template <class List, class Write>
std::string bracketed(const List& list, Write write) {
  std::string text = "[";
  for (const auto& item : list) {
    // A size of 1 means that only the bracket stands there, so the first item gets no comma; an
    // empty list gives "[]".
    if (text.size() > 1) text += ", ";
    text += write(item);
  }
  return text + "]";
}

struct InWords {
  std::string operator()(std::monostate) const { return "None"; }
  std::string operator()(bool truth) const { return truth ? "True" : "False"; }
  std::string operator()(std::int64_t integer) const { return std::to_string(integer); }
  std::string operator()(double number) const { return numbers::shortest(number); }
  std::string operator()(const std::string& text) const { return text; }
  std::string operator()(const Value::Integers& list) const {
    return bracketed(list, [](std::int64_t item) { return std::to_string(item); });
  }
  std::string operator()(const Value::Numbers& list) const {
    return bracketed(list, numbers::shortest);
  }
};

}  // namespace

std::optional<double> Value::number() const {
  if (const auto* number = get_if<double>()) return *number;
  // Beyond 2^53 a double cannot hold every integer, so the last digits may be rounded.
  if (const auto* integer = get_if<std::int64_t>()) return static_cast<double>(*integer);
  if (const auto* truth = get_if<bool>()) return *truth ? 1.0 : 0.0;
  return std::nullopt;
}

std::string Value::text() const { return std::visit(InWords{}, data_); }
