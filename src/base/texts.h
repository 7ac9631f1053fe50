#pragma once

#include <concepts>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

/// UTF-8 texts.
namespace texts {

/// Without the white space at both ends, that of Unicode included.
std::string_view trim(std::string_view text);

/// What stands behind a byte order mark, which some editors put first, or else the text itself.
std::string_view without_mark(std::string_view text);

/// Where the word first stands, or npos. Several times as fast as the text's own `find` in a long
/// text where many words begin alike, as the elements of a request do.
std::size_t find(std::string_view text, std::string_view word);

/// Whether there is white space anywhere in the text.
bool has_space(std::string_view text);

/// Takes the next word off the front; white space and separators, any number of them, stand between
/// words. Empty when there is none left.
std::string_view take_word(std::string_view& text, char separator);

/// The text with the replacement character U+FFFD for whatever is not UTF-8.
std::string valid_utf8(std::string text);

/// In lower case, accented Latin, Greek and Cyrillic letters included. Bytes that are not UTF-8
/// stay.
std::string lower(std::string_view text);
std::string upper(std::string_view text);

/// Where a byte of a text stands; both count from 1, columns in characters.
struct Position {
  std::size_t line;
  std::size_t column;
};
Position position_of(std::string_view text, std::size_t byte);

/// The pieces between the separators: one more than there are separators.
std::vector<std::string_view> split(std::string_view text, char separator);

/// A value as it stands in a message.
class Argument {
 public:
  Argument(std::string text) : text_(std::move(text)) {}
  Argument(std::string_view text) : text_(text) {}
  Argument(const char* text) : text_(text) {}
  Argument(std::integral auto integer) : text_(std::to_string(integer)) {}

  const std::string& text() const { return text_; }

 private:
  std::string text_;
};

/// The message with its places, written "%s" or "%d", filled in order. There must be as many values
/// as places.
std::string format(std::string_view message, std::initializer_list<Argument> arguments);

/// The names, each that an earlier one bears with the next free number behind it: "câble (2)".
std::vector<std::string> distinct(std::vector<std::string> names);

std::string join(const std::vector<std::string>& parts, std::string_view separator);

}  // namespace texts
