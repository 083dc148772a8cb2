// How the functions of include/kx/windows.h hand over texts.
#pragma once
#include <cstdint>
#include <string_view>

namespace kx::ole {

// Writes the text with a 0 after it. What doesn't fit into the buffer is cut off, but the answer is the whole length.
inline int32_t give(std::u16string_view text, char16_t* buffer, int32_t size) {
  if (buffer && size > 0) {
    const size_t written = text.copy(buffer, size_t(size) - 1);
    buffer[written] = 0;
  }
  return int32_t(text.size());
}

}  // namespace kx::ole
