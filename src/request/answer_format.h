#pragma once

#include <span>
#include <string>
#include <string_view>

#include "circuit/dipole.h"

/// How numbers and texts stand in an answer. No answer holds "nan" or "inf" where a number is due.
namespace answer_format {

/// In full: the shortest text that reads back to the same double. NaN and infinities are 0.0.
std::string num(double x);

/// With 7 significant digits, as result tags and the sections of studies have them. NaN and
/// infinities are 0.0.
std::string fmt(double x);

/// A series, each number as `fmt` writes it: [1, 2.5]
std::string list(std::span<const double> numbers);

/// The text with "&", "<", ">" and the double quote written as entities.
std::string esc(std::string_view text);

/// `<tag>text</tag>`, the text as it stands.
std::string element(std::string_view tag, std::string_view text);

/// Appends the same as a line.
void append_line(std::string& answer, std::string_view tag, std::string_view text);

/// Appends a line with a number as `num` writes it.
void append_number(std::string& answer, std::string_view tag, double x);

/// Appends `<tag name="name">text</tag>` as a line, with the name escaped.
void append_named(std::string& answer, std::string_view tag, std::string_view name,
                  std::string_view text);

/// Appends one line for each result tag of the dipole.
void append_tags(std::string& answer, const Dipole& dipole);

}  // namespace answer_format
