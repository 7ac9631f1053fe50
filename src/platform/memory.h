#pragma once

#include <cstddef>

/// What the program asks of the system's memory management.
namespace memory {

/// Keeps freed memory for the next calculation instead of giving it back to the system, which costs
/// more than many a factorisation. To be called once, before any thread starts.
void keep();

/// Gives back what was kept.
void release();

/// What this process holds of the machine's memory, in bytes.
std::size_t held();

/// Keeps no more than a few large texts take: for a process that only passes them on, in many
/// threads, whose stacks are then small. To be called once, before any thread starts.
void keep_little();

}  // namespace memory
