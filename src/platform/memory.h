#pragma once

/// What the program asks of the system's memory management.
namespace memory {

/// Keeps freed memory for the next calculation instead of giving it back to the system, which costs
/// more than many a factorisation. To be called once, before any thread starts.
void keep();

}  // namespace memory
