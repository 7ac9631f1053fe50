#include "base/plain_xml.h"

#include <algorithm>
#include <array>
#include <utility>

namespace xml {
namespace {

enum Kind : unsigned char {
  other = 0,
  letter = 1,  // may begin a name
  digit = 2,   // may stand in one, as "-" and "."
  blank = 4,
  sign = 8,  // means nothing by itself
};

constexpr std::array<unsigned char, 256> kinds = [] {
  std::array<unsigned char, 256> table = {};
  for (int code = ' '; code < 0x80; ++code) table[code] = sign;
  for (int code = '0'; code <= '9'; ++code) table[code] = digit;
  for (int code = 'A'; code <= 'Z'; ++code) table[code] = table[code + 'a' - 'A'] = letter;
  table['_'] = letter;
  table['-'] = table['.'] = digit;
  table[' '] = table['\t'] = table['\n'] = blank;
  // Line ends of Windows, entities and what may be the end of a CDATA section are looked at.
  table['<'] = table['&'] = table['>'] = other;
  return table;
}();

bool is(char character, int wanted) {
  return kinds[static_cast<unsigned char>(character)] & wanted;
}

std::size_t count(std::string_view text, int wanted) {
  const auto end = std::ranges::find_if(text, [&](char c) { return !is(c, wanted); });
  return end - text.begin();
}

// Of one tag. Each is compared with those before it, which the parser does better for many.
constexpr std::size_t most_attributes = 30;

// How much at the start is a name.
std::size_t name_length(std::string_view text) {
  return !text.empty() && is(text.front(), letter) ? count(text, letter | digit) : 0;
}

// The length of the character at the start, if it is one of two or three bytes that no rule of XML
// or UTF-8 excludes; else 0.
std::size_t accented(std::string_view text) {
  const auto byte = [&](std::size_t k) {
    return k < text.size() ? static_cast<unsigned char>(text[k]) : 0;
  };
  const auto continues = [&](std::size_t k) { return (byte(k) & 0xC0) == 0x80; };
  if (byte(0) >= 0xC2 && byte(0) <= 0xDF && continues(1)) return 2;
  if (byte(0) >= 0xE1 && byte(0) <= 0xEC && continues(1) && continues(2)) return 3;
  return 0;
}

// How much at the start is text without any meaning to XML.
std::size_t plain_length(std::string_view text) {
  std::size_t length = 0;
  for (;;) {
    length += count(text.substr(length), letter | digit | blank | sign);
    const std::size_t more = accented(text.substr(length));
    if (more == 0) return length;
    length += more;
  }
}

}  // namespace

bool is_plain_name(std::string_view text) {
  return !text.empty() && name_length(text) == text.size();
}

bool PlainReader::read(std::string_view text) {
  rest_ = text;
  while (!rest_.empty()) {
    if (take('<') ? !read_tag() : !read_text()) return false;
  }
  return true;
}

bool PlainReader::take(char wanted) {
  if (!rest_.starts_with(wanted)) return false;
  rest_.remove_prefix(1);
  return true;
}

bool PlainReader::take_blanks() {
  const std::size_t length = count(rest_, blank);
  rest_.remove_prefix(length);
  return length > 0;
}

std::string_view PlainReader::take_name() {
  const std::string_view name = rest_.substr(0, name_length(rest_));
  rest_.remove_prefix(name.size());
  return name;
}

bool PlainReader::read_tag() {
  if (take('/')) return read_end_tag();
  const std::string_view name = take_name();
  if (name.empty() || is_complete()) return false;
  has_root_ = true;
  builder_.start(name);
  attributes_.clear();
  while (take_blanks() && !rest_.starts_with('/') && !rest_.starts_with('>')) {
    if (!read_attribute()) return false;
  }
  if (take('/')) builder_.end();
  return take('>');
}

bool PlainReader::read_attribute() {
  const std::string_view name = take_name();
  if (name.empty() || attributes_.size() == most_attributes) return false;
  // Two of one name are an error.
  if (std::ranges::find(attributes_, name) != attributes_.end()) return false;
  attributes_.push_back(name);
  if (!take('=') || !take('"')) return false;
  const std::string_view value = rest_.substr(0, rest_.find('"'));
  const bool is_plain =
      plain_length(value) == value.size() && value.find_first_of("\t\n") == std::string_view::npos;
  if (!is_plain) return false;
  rest_.remove_prefix(value.size());
  builder_.attribute(name, value);
  return take('"');
}

bool PlainReader::read_end_tag() {
  if (!builder_.is_open() || take_name() != builder_.name()) return false;
  builder_.end();
  take_blanks();
  return take('>');
}

bool PlainReader::read_text() {
  if (!builder_.is_open()) return take_blanks();
  const std::size_t length = plain_length(rest_);
  if (length == 0) return read_entity();
  builder_.text(rest_.substr(0, length));
  rest_.remove_prefix(length);
  return true;
}

// Or the end of a line, which is one character however it is written.
bool PlainReader::read_entity() {
  constexpr std::pair<std::string_view, std::string_view> entities[] = {
      {"\r\n", "\n"}, {"&amp;", "&"},   {"&lt;", "<"},
      {"&gt;", ">"},  {"&quot;", "\""}, {"&apos;", "'"}};
  for (const auto& [written, meant] : entities) {
    if (!rest_.starts_with(written)) continue;
    builder_.text(meant);
    rest_.remove_prefix(written.size());
    return true;
  }
  return false;
}

}  // namespace xml
