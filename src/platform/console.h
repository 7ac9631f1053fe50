#pragma once

#include <string_view>

/// The lines that the program writes for its operator. Each goes out whole and at once. Control
/// characters become blanks, so that a text from outside can't forge a line, and what lies beyond 4
/// kB is cut off. A console that was closed or that nobody reads holds up nothing; its lines are
/// lost.
namespace console {

/// To be called first in `main`. A reader that has gone is then an error of the writing, not the
/// end of the program, and no socket or file gets the number of a standard stream that was closed.
void prepare();

/// On the standard output.
void print(std::string_view line);

/// On the standard error.
void report(std::string_view line);

}  // namespace console
