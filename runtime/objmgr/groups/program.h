// Programs that carry their libraries at their end, as whoever builds them sees them. To run one, ob_init_executable
// opens it (loader.h).
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "runtime/h/session.h"

namespace kx {

// The entry with the name of the file beside a program that has machine code for its objects.
constexpr std::u16string_view program_module_entry = u"ob.so";

// Gives the session the objects of a program and these libraries, without anything that would run them.
bool ob_open_program(ObThis*, std::u16string_view path, const std::vector<std::u16string>& libraries);

}  // namespace kx
