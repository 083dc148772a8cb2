// The compiled groups that come with the machine, as bytes within it.
#include "runtime/typedef/typedef.h"

#include <mutex>
#include <string>

#include "platform/library/library.h"
#include "platform/text/text.h"

asm(".section .rodata\n"
    ".balign 16\n"
    "kx_builtin_library: .incbin \"" KX_BUILTIN_LIBRARY "\"\n"
    "kx_builtin_library_end:\n"
    ".previous\n");
extern "C" [[gnu::visibility("hidden")]] const std::byte kx_builtin_library[], kx_builtin_library_end[];

namespace kx {

std::span<const std::byte> builtin_library_image() { return {kx_builtin_library, kx_builtin_library_end}; }

void publish_builtin_library() {
  static std::once_flag published;
  std::call_once(published, [] { publish_library(to_utf8(builtin_library), builtin_library_image()); });
}

}  // namespace kx
