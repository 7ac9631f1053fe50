#pragma once

#include <string>
#include <string_view>

/// What a command of the shell makes of a text: it reads the text as its standard input, and its
/// standard output comes back. What it complains of goes to the standard error. Throws when it
/// can't be started or ends with a failure.
std::string pipe_through(const std::string& command, std::string_view input);
