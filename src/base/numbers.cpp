#include "base/numbers.h"

#include <locale.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "base/texts.h"

namespace numbers {
namespace {

// Holds the longest fixed form of a double: 309 digits, the point, decimals and the sign.
using Buffer = std::array<char, 1100>;

// Appends what std::to_chars makes of the number and the further arguments.
template <class... Format>
void append(std::string& text, double x, Format... format) {
  if (std::isnan(x)) {
    text += "nan";
  } else if (std::isinf(x)) {
    text += x > 0 ? "inf" : "-inf";
  } else {
    Buffer buffer;
    text.append(buffer.data(),
                std::to_chars(buffer.data(), buffer.data() + buffer.size(), x, format...).ptr);
  }
}

// The value of a text that is a decimal number beyond the range of a double, or too small for it.
double out_of_range(std::string_view text) {
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  return strtod_l(std::string(text).c_str(), nullptr, plain);
}

std::optional<double> special_value(std::string_view text) {
  if (std::string_view("iInN").find(text.front()) == std::string_view::npos) return std::nullopt;
  const std::string word = texts::lower(text.substr(0, 9));  // one letter more than they have
  if (word == "inf" || word == "infinity") return std::numeric_limits<double>::infinity();
  if (word == "nan") return std::numeric_limits<double>::quiet_NaN();
  return std::nullopt;
}

// Drops the plus sign, which from_chars refuses.
std::optional<std::string_view> without_plus(std::string_view text) {
  if (!text.starts_with('+')) return text;
  text.remove_prefix(1);
  if (text.starts_with('-')) return std::nullopt;
  return text;
}

}  // namespace

std::string shortest(double x) {
  std::string text;
  append_shortest(text, x);
  return text;
}

void append_shortest(std::string& text, double x) {
  const double magnitude = std::abs(x);
  if (magnitude != 0 && !(magnitude >= 1e-4 && magnitude < 1e16)) {
    append(text, x, std::chars_format::scientific);
    return;
  }
  const std::size_t start = text.size();
  append(text, x, std::chars_format::fixed);
  if (text.find('.', start) == std::string::npos) text += ".0";
}

std::string significant(double x, int digits) {
  std::string text;
  append_significant(text, x, digits);
  return text;
}

void append_significant(std::string& text, double x, int digits) {
  append(text, x, std::chars_format::general, digits);
}

std::string fixed(double x, int decimals) {
  std::string text;
  append(text, x, std::chars_format::fixed, decimals);
  return text;
}

std::optional<double> parse(std::string_view text) {
  const auto unsigned_text = without_plus(texts::trim(text));
  if (!unsigned_text || unsigned_text->empty()) return std::nullopt;
  const std::string_view digits = unsigned_text->substr(unsigned_text->front() == '-' ? 1 : 0);
  if (digits.empty()) return std::nullopt;
  if (digits.front() != '.' && (digits.front() < '0' || digits.front() > '9')) {
    const auto value = special_value(digits);
    if (!value) return std::nullopt;
    return unsigned_text->front() == '-' ? -*value : *value;
  }
  double value = 0;
  const char* end = unsigned_text->data() + unsigned_text->size();
  const auto result = std::from_chars(unsigned_text->data(), end, value);
  if (result.ptr != end) return std::nullopt;
  if (result.ec == std::errc::result_out_of_range) return out_of_range(*unsigned_text);
  if (result.ec != std::errc{}) return std::nullopt;
  return value;
}

std::optional<std::int64_t> parse_integer(std::string_view text) {
  const auto digits = without_plus(texts::trim(text));
  if (!digits) return std::nullopt;
  std::int64_t value = 0;
  const char* end = digits->data() + digits->size();
  const auto result = std::from_chars(digits->data(), end, value);
  if (result.ec != std::errc{} || result.ptr != end) return std::nullopt;
  return value;
}

bool has_decimal_commas(std::string_view list) {
  if (list.find('.') != std::string_view::npos) return false;
  int numbers = 0;
  int with_comma = 0;
  bool begins_with_0 = false;
  for (auto word = texts::take_word(list, ' '); !word.empty(); word = texts::take_word(list, ' ')) {
    word.remove_prefix(std::min(word.find_first_not_of(",[-"), word.size()));
    word = word.substr(0, word.find_last_not_of(",]") + 1);
    if (word.empty()) continue;
    ++numbers;
    const std::size_t comma = word.find(',');
    if (comma == std::string_view::npos) continue;
    const std::string_view decimals = word.substr(comma + 1);
    if (decimals.find_first_not_of("0123456789") != std::string_view::npos) return false;
    ++with_comma;
    begins_with_0 |= word.starts_with("0,");
  }
  return numbers > 1 && (with_comma > 1 || begins_with_0);
}

std::optional<std::int64_t> truncate(double x) {
  // 2^63 is the first double above the range; its negative is the lowest integer itself.
  constexpr double limit = 9223372036854775808.0;
  if (!(x >= -limit && x < limit)) return std::nullopt;
  return static_cast<std::int64_t>(x);
}

double round(double x, int decimals) {
  if (!std::isfinite(x)) return x;
  if (decimals == 0) return std::nearbyint(x);
  return *parse(fixed(x, decimals));
}

double finite_or_zero(double x) { return std::isfinite(x) ? x : 0.0; }

}  // namespace numbers
