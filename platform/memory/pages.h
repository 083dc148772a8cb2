// Gets the pages of memory that is about to be written as a whole.
#pragma once
#include <cstddef>

namespace kx {

// Otherwise the system gives each page when it is first written. All at once, they cost a fraction of that, and large
// pages next to nothing.
void take_pages(void* memory, size_t bytes);

}  // namespace kx
