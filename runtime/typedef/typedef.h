// The compiled groups that come with the machine, as one library: the built-in classes, the application that runs when
// none is named, and what tells a script about the program around it. They are made from builtin/ at build time.
#pragma once
#include <cstddef>
#include <memory>
#include <span>
#include <string_view>

#include "runtime/model/native.h"

namespace kx {

constexpr std::u16string_view builtin_library = u"kxvm100.dll";
constexpr std::u16string_view builtin_group = u"_typedef.grp";
constexpr std::u16string_view default_application = u"__kx_default_application.apl";

// ---- library.cpp

// Lets everybody open these groups as the library `builtin_library`. Can be called again, and from any thread.
void publish_builtin_library();

// ---- image.cpp

// The library's bytes, part of the program.
std::span<const std::byte> builtin_library_image();

// ---- natives.cpp

// What find_native answers. If that is null, this raises an error: 14 for a missing library, 15 for a missing function.
NativeFunction ot_get_dll_funcptr_by_name(ObThis*, std::u16string_view library, std::u16string_view alias);

}  // namespace kx
