// Programs that carry their libraries at their end, for those who build them. To run such a program, ob_init_executable
// opens it (loader.h).
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "runtime/h/session.h"

namespace kx {

// The entry by which a program is known: what it reads first when it starts.
constexpr std::u16string_view program_entry = u"ob.exe";
// The program's entry that names a file beside the program: that file has machine code for the program's objects.
constexpr std::u16string_view program_module_entry = u"ob.so";

// Gives the session the compiled objects of a program and of these libraries, but prepares nothing to run them.
bool open_program(ObThis*, std::u16string_view path, const std::vector<std::u16string>& libraries);

}  // namespace kx
