#pragma once

#include <string>
#include <vector>

#include "platform/child_process.h"

/// What the program can do in a process of its own. Whoever needs workers adds a line here.
extern const Jobs jobs;

/// Does what the command line asks for and returns the exit status: manages access keys, computes
/// one request, or serves.
int run_program(const std::vector<std::string>& arguments);
