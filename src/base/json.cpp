#include "base/json.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/error.h"
#include "base/numbers.h"
#include "base/texts.h"

namespace json {
namespace {

struct Word {
  std::string_view text;
  Value value;
};

const Word words[] = {
    {"null", {}},
    {"true", true},
    {"false", false},
    {"NaN", std::numeric_limits<double>::quiet_NaN()},
    {"Infinity", std::numeric_limits<double>::infinity()},
    {"-Infinity", -std::numeric_limits<double>::infinity()},
};

bool is_digit(char letter) { return letter >= '0' && letter <= '9'; }

void append_utf8(std::string& text, std::uint32_t code) {
  const auto continuation = [&](int shift) {
    text += static_cast<char>(0x80 | (code >> shift & 0x3F));
  };
  if (code < 0x80) {
    text += static_cast<char>(code);
  } else if (code < 0x800) {
    text += static_cast<char>(0xC0 | code >> 6);
    continuation(0);
  } else if (code < 0x10000) {
    text += static_cast<char>(0xE0 | code >> 12);
    continuation(6);
    continuation(0);
  } else {
    text += static_cast<char>(0xF0 | code >> 18);
    continuation(12);
    continuation(6);
    continuation(0);
  }
}

class Reader {
 public:
  explicit Reader(std::string_view text) : text_(text) {}

  Value document() {
    Value value = read(0);
    skip_blanks();
    if (place_ < text_.size()) fail("texte après la fin du document");
    return value;
  }

 private:
  [[noreturn]] void fail(const std::string& fault) const {
    const texts::Position position = texts::position_of(text_, place_);
    throw value_error(texts::format("JSON illisible (ligne %d, colonne %d) : %s",
                                    {position.line, position.column, fault}));
  }

  char next() const { return place_ < text_.size() ? text_[place_] : '\0'; }

  void skip_blanks() {
    place_ = std::min(text_.find_first_not_of(" \t\r\n", place_), text_.size());
  }

  bool take(char letter) {
    skip_blanks();
    if (next() != letter) return false;
    ++place_;
    return true;
  }

  Value read(int depth) {
    skip_blanks();
    if (depth == deepest && (next() == '{' || next() == '[')) fail("trop de niveaux imbriqués");
    switch (next()) {
      case '{':
        return object(depth);
      case '[':
        return array(depth);
      case '"':
        return string();
      default:
        return plain();
    }
  }

  Object object(int depth) {
    Object entries;
    ++place_;
    if (take('}')) return entries;
    do {
      skip_blanks();
      if (next() != '"') fail("nom d'entrée entre guillemets attendu");
      const std::string name = string();
      if (!take(':')) fail("':' attendu");
      entries[name] = read(depth + 1);
    } while (take(','));
    if (!take('}')) fail("',' ou '}' attendu");
    return entries;
  }

  Array array(int depth) {
    Array items;
    const std::size_t start = place_++;
    if (take(']')) return items;
    do {
      items.push_back(read(depth + 1));
    } while (take(','));
    if (!take(']')) fail("',' ou ']' attendu");
    const auto is_integer = [](const Value& item) {
      return item.get_if<std::int64_t>() != nullptr;
    };
    if (std::ranges::all_of(items, is_integer) &&
        numbers::has_decimal_commas(text_.substr(start, place_ - start))) {
      place_ = start;
      fail("virgules dans les nombres (le séparateur décimal est le point)");
    }
    return items;
  }

  Value plain() {
    for (const Word& word : words) {
      if (text_.substr(place_).starts_with(word.text)) {
        place_ += word.text.size();
        return word.value;
      }
    }
    return number();
  }

  void digits() {
    if (!is_digit(next())) fail("valeur attendue");
    while (is_digit(next())) ++place_;
  }

  Value number() {
    const std::size_t start = place_;
    if (next() == '-') ++place_;
    if (next() == '0') {
      ++place_;
    } else {
      digits();
    }
    const std::size_t end_of_integer = place_;
    if (next() == '.') {
      ++place_;
      digits();
    }
    if (next() == 'e' || next() == 'E') {
      ++place_;
      if (next() == '+' || next() == '-') ++place_;
      digits();
    }
    const std::string_view token = text_.substr(start, place_ - start);
    if (place_ == end_of_integer) {
      if (const auto integer = numbers::parse_integer(token)) return *integer;
    }
    return *numbers::parse(token);
  }

  std::string string() {
    std::string result;
    ++place_;
    while (true) {
      const std::size_t start = place_;
      while (place_ < text_.size() && text_[place_] != '"' && text_[place_] != '\\' &&
             static_cast<unsigned char>(text_[place_]) >= 0x20) {
        ++place_;
      }
      result += text_.substr(start, place_ - start);
      if (place_ == text_.size()) fail("texte sans guillemet final");
      if (text_[place_] == '"') break;
      if (text_[place_] != '\\') fail("caractère de contrôle dans un texte");
      ++place_;
      escape(result);
    }
    ++place_;
    return result;
  }

  void escape(std::string& result) {
    constexpr std::string_view letters = "\"\\/bfnrt";
    constexpr std::string_view meanings = "\"\\/\b\f\n\r\t";
    const char letter = next();
    const std::size_t known = letters.find(letter);
    if (letter != 'u' && known == std::string_view::npos) fail("séquence d'échappement inconnue");
    ++place_;
    if (letter == 'u') {
      append_utf8(result, character());
    } else {
      result += meanings[known];
    }
  }

  // The character behind "\u"; a second such sequence may belong to it.
  std::uint32_t character() {
    constexpr std::uint32_t replacement = 0xFFFD;
    const std::uint32_t first = hexadecimal();
    if (first < 0xD800 || first > 0xDFFF) return first;
    if (first > 0xDBFF || !text_.substr(place_).starts_with("\\u")) return replacement;
    const std::size_t second_start = place_;
    place_ += 2;
    const std::uint32_t second = hexadecimal();
    if (second >= 0xDC00 && second <= 0xDFFF) {
      return 0x10000 + ((first - 0xD800) << 10) + (second - 0xDC00);
    }
    place_ = second_start;
    return replacement;
  }

  std::uint32_t hexadecimal() {
    std::uint32_t code = 0;
    for (int k = 0; k < 4; ++k, ++place_) {
      const char letter = next();
      const char lower = static_cast<char>(letter | 0x20);
      if (is_digit(letter)) {
        code = code * 16 + static_cast<std::uint32_t>(letter - '0');
      } else if (lower >= 'a' && lower <= 'f') {
        code = code * 16 + static_cast<std::uint32_t>(lower - 'a' + 10);
      } else {
        fail("quatre chiffres hexadécimaux attendus");
      }
    }
    return code;
  }

  std::string_view text_;
  std::size_t place_ = 0;
};

class Writer {
 public:
  explicit Writer(Layout layout) : layout_(layout) {}

  std::string text;

  void operator()(std::monostate) { text += "null"; }
  void operator()(bool truth) { text += truth ? "true" : "false"; }
  void operator()(std::int64_t integer) { text += std::to_string(integer); }

  void operator()(double number) {
    if (std::isfinite(number)) {
      text += numbers::shortest(number);
    } else {
      text += std::isnan(number) ? "NaN" : number > 0 ? "Infinity" : "-Infinity";
    }
  }

  void operator()(const std::string& characters) {
    constexpr std::string_view hexadecimal = "0123456789abcdef";
    constexpr std::string_view letters = "\"\\bfnrt";
    constexpr std::string_view meanings = "\"\\\b\f\n\r\t";
    text += '"';
    for (const char letter : characters) {
      if (const std::size_t known = meanings.find(letter); known != std::string_view::npos) {
        text += '\\';
        text += letters[known];
      } else if (static_cast<unsigned char>(letter) < 0x20) {
        text += "\\u00";
        text += hexadecimal[letter >> 4];
        text += hexadecimal[letter & 15];
      } else {
        text += letter;
      }
    }
    text += '"';
  }

  void operator()(const Array& items) {
    enclose('[', ']', items, [this](const Value& item) { item.visit(*this); });
  }

  void operator()(const Numbers& numbers) {
    enclose('[', ']', numbers, [this](double number) {
      std::isfinite(number) ? (*this)(number) : (*this)(std::monostate());
    });
  }

  void operator()(const Object& entries) {
    enclose('{', '}', entries, [this](const Object::Entry& entry) {
      (*this)(entry.first);
      text += ": ";
      entry.second.visit(*this);
    });
  }

 private:
  template <class Items, class WriteItem>
  void enclose(char opening, char closing, const Items& items, WriteItem write_item) {
    text += opening;
    ++depth_;
    bool first = true;
    for (const auto& item : items) {
      if (!first) text += layout_ == Layout::line ? ", " : ",";
      first = false;
      start_line();
      write_item(item);
    }
    --depth_;
    if (!first) start_line();
    text += closing;
  }

  void start_line() {
    if (layout_ == Layout::line) return;
    text += '\n';
    text.append(depth_, ' ');
  }

  Layout layout_;
  std::size_t depth_ = 0;
};

}  // namespace

std::optional<double> Value::number() const {
  if (const auto* number = get_if<double>()) return *number;
  if (const auto* integer = get_if<std::int64_t>()) return static_cast<double>(*integer);
  if (const auto* truth = get_if<bool>()) return *truth ? 1.0 : 0.0;
  return std::nullopt;
}

Value parse(std::string_view text) { return Reader(text).document(); }

std::string write(const Value& value, Layout layout) {
  Writer writer(layout);
  value.visit(writer);
  return std::move(writer.text);
}

}  // namespace json
