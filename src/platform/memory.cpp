#include "platform/memory.h"

#include <malloc.h>

namespace memory {

void keep() {
  constexpr int megabyte = 1 << 20;
  mallopt(M_MMAP_MAX, 0);
  mallopt(M_TRIM_THRESHOLD, 1024 * megabyte);
  mallopt(M_TOP_PAD, 16 * megabyte);
}

}  // namespace memory
