// Memory that is about to be written, all of it.
#pragma once
#include <cstddef>

namespace kx {

// Asked for at once, pages cost the system a fraction of what they do one by one, and large ones next to nothing.
void take_pages(void* memory, size_t bytes);

}  // namespace kx
