// Gets the pages of memory that is about to be written as a whole.
#pragma once
#include <cstddef>

namespace kx {

// Without this call, the system provides each page when it is first written. Getting all pages at once takes a fraction
// of that time, and large pages take next to none.
void take_pages(void* memory, size_t bytes);

}  // namespace kx
