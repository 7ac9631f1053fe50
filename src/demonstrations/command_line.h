#pragma once

#include <string>
#include <vector>

/// What the command `der` does with these arguments. Returns its exit status; what fails otherwise
/// than a study is thrown.
int run_der(const std::vector<std::string>& arguments);
