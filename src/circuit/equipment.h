#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "circuit/dipole.h"

/// Tolerant readers of the equipment data that a request gives an element in its `extra` entries.
namespace equipment {

/// The entry as a number, texts that read as one included. Missing, empty and unreadable entries
/// give the default, and so does NaN. An unreadable one with digits is warned of.
double number(const Dipole& dipole, std::string_view key, double otherwise);

/// Warns of a value that holds digits but is no number, such as "0,5", and says what comes of it.
void warn_unreadable(const Dipole& dipole, std::string_view key, const Value& value,
                     std::string_view effect = "valeur ignorée");

/// The entry as a count or position: its number rounded to the nearest integer, halves to the even
/// one. Throws when no `int` can hold it.
int whole(const Dipole& dipole, std::string_view key, int otherwise);

/// The entry in words (`Value::text`), or the default when it is missing.
std::string text(const Dipole& dipole, std::string_view key, std::string_view otherwise = "");

/// The entry in lower case, as texts that choose between words are compared.
std::string word(const Dipole& dipole, std::string_view key, std::string_view otherwise = "");

/// The entry in lower case, without the blanks at both ends.
std::string trimmed_word(const Dipole& dipole, std::string_view key);

/// Name of the equipment in messages: that of its dipole, or for an unnamed one the prefix and Id.
std::string label(const Dipole& dipole, std::string_view prefix);

/// What a word says of a bus as its `derType`. One that no such bus knows leaves it plain.
Equipment type_named(const Dipole& bus, std::string_view word);

/// What a switch is, in lower case: "switch", "breaker", "recloser" or "fuse".
std::string switch_kind(const Dipole& dipole);

/// The first two numbers of a list, or of a text such as "0.1, 0.4" with or without brackets. Fewer
/// or more, as in "0, 0,5", are warned of.
using Pair = std::optional<std::pair<double, double>>;
Pair pair(const Dipole& dipole, std::string_view key);
Pair pair(const Dipole& dipole, std::string_view key, const Value& value);

/// A name as it is compared: those that read as numbers are the same when the numbers are (7, 7.0
/// and "7").
std::string name_key(std::string_view name);

}  // namespace equipment
