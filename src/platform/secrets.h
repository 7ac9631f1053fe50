#pragma once

#include <string>
#include <string_view>

/// What access control needs of the system.
namespace secrets {

/// SHA-256 as 64 lower-case hexadecimal digits.
std::string sha256(std::string_view text);

/// 32 bytes that nobody can guess, as 43 letters, digits, "-" and "_".
std::string random_token();

/// Takes as long for equal texts as for others of the same length.
bool equal(std::string_view a, std::string_view b);

/// The value of an environment variable, or the empty text. The variable is removed, and its value
/// wiped where other processes of the same user could read it.
std::string take_from_environment(const char* name);

}  // namespace secrets
