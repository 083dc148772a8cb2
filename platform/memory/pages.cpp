#include "platform/memory/pages.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>

namespace kx {

void take_pages(void* memory, size_t bytes) {
  static const uintptr_t page = uintptr_t(sysconf(_SC_PAGESIZE));
  // Only whole pages are taken: the beginning is rounded up, the end down.
  const uintptr_t begin = (reinterpret_cast<uintptr_t>(memory) + page - 1) & ~(page - 1);
  const uintptr_t end = (reinterpret_cast<uintptr_t>(memory) + bytes) & ~(page - 1);
  if (end <= begin + 4 * page) return;  // so few pages aren't worth the calls
  // If the system refuses, the pages come one by one, as usual.
  madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
  madvise(reinterpret_cast<void*>(begin), end - begin, MADV_POPULATE_WRITE);
}

}  // namespace kx
