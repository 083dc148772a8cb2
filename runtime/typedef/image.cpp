// The compiled groups that come with the machine, as bytes within it.
#include "runtime/typedef/typedef.h"

// Puts the library that the build has made, whose path is KX_BUILTIN_LIBRARY, among the constants of the program.
asm(".section .rodata\n"
    ".balign 16\n"
    "kx_builtin_library: .incbin \"" KX_BUILTIN_LIBRARY "\"\n"
    "kx_builtin_library_end:\n"
    ".previous\n");  // back to the section that the compiler was writing
extern "C" [[gnu::visibility("hidden")]] const std::byte kx_builtin_library[], kx_builtin_library_end[];

namespace kx {

std::span<const std::byte> builtin_library_image() { return {kx_builtin_library, kx_builtin_library_end}; }

}  // namespace kx
