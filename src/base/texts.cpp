/*
 * Handles UTF-8 texts at the level of bytes: white space, letter case, repair, splitting and the
 * filling of messages. `character_start` checks the bytes of one character and `decode` makes a
 * code of them; the searches for white space and the changes of case build on `decode`.
 * `valid_utf8` asks `character_start` itself, because it needs the length of a spoilt piece too.
 * The string_views returned point into the caller's text, which must outlive them.
 */
#include "base/texts.h"

#include <algorithm>
#include <cassert>
#include <cstdint>
#include <cstring>

#include "base/ordered_map.h"

namespace texts {
namespace {

// How many bytes at the start belong to one character: all of them, or as many as fit to one that
// is cut off or spoilt. 0 for a byte that starts no character.
struct Start {
  std::size_t good;
  bool whole;
};

// The text must not be empty, as the first byte is read unchecked.
Start character_start(std::string_view text) {
  const auto byte = [&](std::size_t k) { return static_cast<std::uint8_t>(text[k]); };
  const std::uint8_t first = byte(0);
  if (first < 0x80) return {1, true};
  // 0x80 to 0xBF only continue a character, 0xC0 and 0xC1 could only begin overlong forms, and
  // bytes above 0xF4 would lead beyond U+10FFFF.
  if (first < 0xC2 || first > 0xF4) return {0, false};
  const std::size_t length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
  // No overlong forms, no surrogates, nothing beyond U+10FFFF.
  std::uint8_t lowest = first == 0xE0 ? 0xA0 : first == 0xF0 ? 0x90 : 0x80;
  std::uint8_t highest = first == 0xED ? 0x9F : first == 0xF4 ? 0x8F : 0xBF;
  std::size_t good = 1;
  // The narrowed bounds hold for the second byte only, so the loop widens them after it. E2 82 at
  // the end of a text gives 2 good bytes, not whole; E0 80 gives 1, since 0x80 is below 0xA0.
  while (good < length && good < text.size() && byte(good) >= lowest && byte(good) <= highest) {
    lowest = 0x80;
    highest = 0xBF;
    ++good;
  }
  return {good, good == length};
}

// How many bytes at the start are ASCII, as far as they stand in whole groups of eight.
std::size_t ascii_start(std::string_view text) {
  std::size_t length = 0;
  for (std::uint64_t group; length + sizeof group <= text.size(); length += sizeof group) {
    // Copied because the bytes need not be aligned for a 64-bit read. The mask tests the top bit
    // of each byte, so the byte order does not matter.
    std::memcpy(&group, text.data() + length, sizeof group);
    if (group & 0x8080808080808080) break;
  }
  // Of 20 ASCII bytes this counts 16; callers must take the other 4 singly.
  return length;
}

struct Letter {
  char32_t code;
  std::size_t length;  // in bytes; 0 where the bytes are not UTF-8
};

Letter decode(std::string_view text) {
  const auto first = static_cast<std::uint8_t>(text[0]);
  if (first < 0x80) return {first, 1};
  const Start start = character_start(text);
  if (!start.whole) return {0, 0};
  // The shift drops the length bits of the first byte. For C3 A9 the mask is 0x1F: 3, then 3 << 6
  // | 0x29 = 0xE9, the letter é.
  char32_t code = first & (0x7F >> start.good);
  for (std::size_t k = 1; k < start.good; ++k) code = code << 6 | (text[k] & 0x3F);
  return {code, start.good};
}

bool is_space(char32_t code) {
  return (code >= 0x09 && code <= 0x0D) || (code >= 0x1C && code <= 0x20) || code == 0x85 ||
         code == 0xA0 || code == 0x1680 || (code >= 0x2000 && code <= 0x200A) || code == 0x2028 ||
         code == 0x2029 || code == 0x202F || code == 0x205F || code == 0x3000;
}

// Lower case of the two-byte letters (up to U+07FF); others have none that matters here.
char32_t lower_letter(char32_t code) {
  // In these ranges capitals and small letters alternate, so the parity tells them apart: 0x100
  // becomes 0x101, but in the other ranges 0x139 becomes 0x13A.
  const bool odd_is_lower = (code >= 0x100 && code <= 0x137) || (code >= 0x14A && code <= 0x177) ||
                            (code >= 0x460 && code <= 0x481) || (code >= 0x48A && code <= 0x4BF);
  const bool even_is_lower = (code >= 0x139 && code <= 0x148) || (code >= 0x179 && code <= 0x17E);
  if (code >= 'A' && code <= 'Z') return code + 32;
  // 0xD7 is the multiplication sign, which stands among the capitals.
  if (code >= 0xC0 && code <= 0xDE && code != 0xD7) return code + 32;
  if (code == 0x178) return 0xFF;
  if (code == 0x181) return 0x253;  // the hooked letters of Fula
  if (code == 0x18A) return 0x257;
  if (code == 0x1B3) return 0x1B4;
  if (code >= 0x391 && code <= 0x3A9 && code != 0x3A2) return code + 32;
  if (code >= 0x400 && code <= 0x40F) return code + 80;
  if (code >= 0x410 && code <= 0x42F) return code + 32;
  // The small form of U+0130 begins with an ASCII i, which would not fill the same two bytes.
  if (odd_is_lower && code % 2 == 0 && code != 0x130) return code + 1;
  if (even_is_lower && code % 2 == 1) return code + 1;
  return code;
}

// The letter whose lower case this one is; the cases stand at these distances.
char32_t upper_letter(char32_t code) {
  if (code == 0xFF) return 0x178;
  for (const char32_t distance : {32, 1, 80}) {
    // Each candidate is confirmed by `lower_letter`. For 0x11B, 32 less is 0xFB, which does not
    // lead back, but 1 less is 0x11A, which does. The first comparison keeps the unsigned
    // subtraction from wrapping.
    if (code > distance && lower_letter(code - distance) == code) return code - distance;
  }
  return code;
}

// Changes letters for others that take as many bytes.
std::string with_letters(std::string_view text, char32_t (*change)(char32_t)) {
  // Letters are overwritten in place, so `change` must keep one-byte codes below 0x80 and two-byte
  // codes within 0x80 to 0x7FF. Longer characters and spoilt bytes stay as they are.
  std::string result(text);
  for (std::size_t k = 0; k < text.size();) {
    const Letter letter = decode(text.substr(k));
    if (letter.length == 1) {
      result[k] = static_cast<char>(change(letter.code));
    } else if (letter.length == 2) {
      const char32_t code = change(letter.code);
      result[k] = static_cast<char>(0xC0 | code >> 6);
      result[k + 1] = static_cast<char>(0x80 | (code & 0x3F));
    }
    k += letter.length > 0 ? letter.length : 1;
  }
  return result;
}

}  // namespace

std::size_t find(std::string_view text, std::string_view word) {
  const void* place = memmem(text.data(), text.size(), word.data(), word.size());
  return place ? static_cast<const char*>(place) - text.data() : std::string_view::npos;
}

bool has_space(std::string_view text) {
  for (std::size_t k = 0; k < text.size();) {
    const Letter letter = decode(text.substr(k));
    if (letter.length > 0 && is_space(letter.code)) return true;
    k += letter.length > 0 ? letter.length : 1;
  }
  return false;
}

std::string_view take_word(std::string_view& text, char separator) {
  // Bytes of what lies between two words, at the place.
  const auto gap = [&](std::size_t place) -> std::size_t {
    // Compared with a single byte, so the separator has to be ASCII.
    if (text[place] == separator) return 1;
    const Letter letter = decode(text.substr(place));
    return letter.length > 0 && is_space(letter.code) ? letter.length : 0;
  };
  while (!text.empty() && gap(0) > 0) text.remove_prefix(gap(0));
  std::size_t end = 0;
  while (end < text.size() && gap(end) == 0) ++end;
  const std::string_view word = text.substr(0, end);
  // The separator behind the word stays in the text, and the next call skips it: with ';', "
  // ;;ab;c" yields "ab" and leaves ";c".
  text.remove_prefix(end);
  return word;
}

std::string valid_utf8(std::string text) {
  const std::string_view all = text;
  std::string result;  // of what has been replaced so far
  std::size_t copied = 0;
  for (std::size_t k = ascii_start(all); k < all.size(); k += ascii_start(all.substr(k))) {
    const Start start = character_start(all.substr(k));
    // A character cut off after several good bytes is replaced as one piece, so E2 82 gives a
    // single U+FFFD; a byte that starts no character counts as one.
    const std::size_t length = std::max<std::size_t>(start.good, 1);
    if (!start.whole) {
      result.append(all, copied, k - copied).append("\uFFFD");
      copied = k + length;
    }
    k += length;
  }
  // Each replacement sets `copied` to at least 1, so 0 means that nothing was replaced.
  if (copied == 0) return text;  // large texts are not copied without need
  return result.append(all, copied);
}

std::string_view trim(std::string_view text) {
  const auto is_plain = [](char c) { return c > ' ' && c < 0x7F; };
  // Printable ASCII at both ends is neither white space nor part of a longer character, so nothing
  // needs decoding.
  if (!text.empty() && is_plain(text.front()) && is_plain(text.back())) return text;  // as most are
  while (!text.empty()) {
    const Letter letter = decode(text);
    if (letter.length == 0 || !is_space(letter.code)) break;
    text.remove_prefix(letter.length);
  }
  while (!text.empty()) {
    // Goes back over at most three continuation bytes to where the last character starts: E3 80 80
    // is found whole as U+3000 and removed.
    std::size_t start = text.size() - 1;
    while (start > 0 && text.size() - start < 4 && (text[start] & 0xC0) == 0x80) --start;
    const Letter letter = decode(text.substr(start));
    // The character must reach exactly to the end; stray bytes behind it stop the trimming.
    if (letter.length != text.size() - start || !is_space(letter.code)) break;
    text.remove_suffix(letter.length);
  }
  return text;
}

std::string_view without_mark(std::string_view text) {
  constexpr std::string_view mark = "\uFEFF";
  const std::string_view start = trim(text);
  // `trim` leaves the mark itself, which is not white space here. White space goes only when there
  // is a mark; otherwise the text comes back untouched.
  return start.starts_with(mark) ? start.substr(mark.size()) : text;
}

std::string lower(std::string_view text) { return with_letters(text, lower_letter); }

std::string upper(std::string_view text) { return with_letters(text, upper_letter); }

Position position_of(std::string_view text, std::size_t byte) {
  const std::string_view before = text.substr(0, byte);
  const std::string_view line = before.substr(before.rfind('\n') + 1);
  const auto begins_character = [](char c) { return (c & 0xC0) != 0x80; };
  return {static_cast<std::size_t>(std::count(before.begin(), before.end(), '\n')) + 1,
          static_cast<std::size_t>(std::count_if(line.begin(), line.end(), begins_character)) + 1};
}

std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> pieces;
  for (std::size_t start = 0;;) {
    const std::size_t end = text.find(separator, start);
    // For the last piece `end` is npos, and substr cuts the excessive length. "a;;b" gives "a", ""
    // and "b"; an empty text gives one empty piece.
    pieces.push_back(text.substr(start, end - start));
    if (end == std::string_view::npos) return pieces;
    start = end + 1;
  }
}

std::string format(std::string_view message, std::initializer_list<Argument> arguments) {
  // Where the next value goes; the end when there is no place left.
  const auto next_place = [&message] {
    for (std::size_t place = 0; place + 1 < message.size(); ++place) {
      if (message[place] == '%' && (message[place + 1] == 's' || message[place + 1] == 'd')) {
        return place;
      }
    }
    return message.size();
  };
  std::string result;
  for (const Argument& argument : arguments) {
    const std::size_t place = next_place();
    assert(place < message.size() && "more values than places");
    result.append(message.substr(0, place)).append(argument.text());
    // Only what remains of the message is searched, so a "%s" inside a value is not taken for a
    // place. The minimum keeps the cut in range if there is no place and asserts are off.
    message.remove_prefix(std::min(place + 2, message.size()));
  }
  assert(next_place() == message.size() && "fewer values than places");
  return result.append(message);
}

std::vector<std::string> distinct(std::vector<std::string> names) {
  OrderedMap<std::string, int> taken;  // how often each name has come
  // All names are entered before any is changed, so that a new name avoids those still to come:
  // "a", "a", "a (2)" becomes "a", "a (3)", "a (2)".
  for (const std::string& name : names) taken[name] = 0;
  for (std::string& name : names) {
    int& times = taken[name];
    if (++times == 1) continue;
    std::string other;
    do {
      // `++times` is never 0 here; it stands in the condition only to move on to the next number.
      other = name + " (" + std::to_string(times) + ")";
    } while (taken.contains(other) && ++times);
    // `times` refers into the map, so it must not be used after this insertion, which may move the
    // entries.
    taken[other] = 1;
    name = std::move(other);
  }
  return names;
}

std::string join(const std::vector<std::string>& parts, std::string_view separator) {
  std::string result;
  for (std::size_t k = 0; k < parts.size(); ++k) {
    // Goes by the index, not by an empty result, so an empty first part still gets its separator.
    if (k > 0) result += separator;
    result += parts[k];
  }
  return result;
}

}  // namespace texts
