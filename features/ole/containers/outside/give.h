// How the functions of include/kx/windows.h hand over texts.
#pragma once
#include <cstdint>
#include <string_view>

namespace kx::ole {

// The whole length; what doesn't fit into the buffer is cut off.
inline int32_t give(std::u16string_view text, char16_t* buffer, int32_t size) {
  if (buffer && size > 0) buffer[text.copy(buffer, size_t(size) - 1)] = 0;
  return int32_t(text.size());
}

}  // namespace kx::ole
