#pragma once

/// What the program asks of the system's memory management.
namespace memory {

/// Keeps freed memory for the next calculation instead of giving it back to the system, which costs
/// more than many a factorisation. To be called once, before any thread starts.
void keep();

/// Gives back what was kept.
void release();

/// Gives large texts back to the system as soon as they are dropped: for a process that only passes
/// them on, in many threads. To be called once, before any thread starts.
void give_back();

}  // namespace memory
