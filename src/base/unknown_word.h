#pragma once

#include <string>
#include <string_view>
#include <vector>

/// Says of a word, the value of `what`, that its reader knows only others.
std::string unknown_word(std::string_view what, std::string_view word,
                         const std::vector<std::string_view>& known);
