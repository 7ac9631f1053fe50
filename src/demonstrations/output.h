#pragma once

#include <string>

/// Writes a text and the end of its line to the standard output, at once: long studies are followed
/// line by line. Throws when it can't be written whole.
void print(const std::string& text);
