#pragma once

/// What the system may tell a running program.
namespace signals {

/// From now on Ctrl+C and the request to terminate don't end the program but wait for
/// `wait_for_stop`, and closing the terminal does nothing. To be called before any thread starts.
void hold_stops();

/// Waits for Ctrl+C or the request to terminate, and returns the exit status that tells of it: 130
/// or 143.
int wait_for_stop();

}  // namespace signals
