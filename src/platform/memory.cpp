#include "platform/memory.h"

#include <malloc.h>

namespace memory {

void keep() {
  constexpr int megabyte = 1 << 20;
  mallopt(M_MMAP_MAX, 0);
  mallopt(M_TRIM_THRESHOLD, 1024 * megabyte);
  mallopt(M_TOP_PAD, 16 * megabyte);
}

void release() { malloc_trim(0); }

void give_back() {
  // Left to itself, the limit grows with every large text that was dropped.
  constexpr int large = 128 << 10;
  mallopt(M_MMAP_THRESHOLD, large);
}

}  // namespace memory
