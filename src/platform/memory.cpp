#include "platform/memory.h"

#include <malloc.h>
#include <pthread.h>
#include <unistd.h>

#include <fstream>

namespace memory {
namespace {

constexpr int megabyte = 1 << 20;

}  // namespace

void keep() {
  mallopt(M_MMAP_MAX, 0);
  mallopt(M_TRIM_THRESHOLD, 1024 * megabyte);
  mallopt(M_TOP_PAD, 16 * megabyte);
}

void release() { malloc_trim(0); }

std::size_t held() {
  std::size_t reserved = 0, resident = 0;  // pages
  std::ifstream("/proc/self/statm") >> reserved >> resident;
  return resident * static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
}

void keep_little() {
  // Threads would otherwise keep memory each for itself.
  mallopt(M_ARENA_MAX, 1);
  // A text that is mapped by itself costs a page fault for every 4 kB, each time anew.
  mallopt(M_MMAP_THRESHOLD, 32 * megabyte);
  mallopt(M_TRIM_THRESHOLD, 64 * megabyte);
  // To map the usual 8 MB takes half of the time in which a thread starts.
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, megabyte / 4);
  pthread_setattr_default_np(&attributes);
  pthread_attr_destroy(&attributes);
}

}  // namespace memory
