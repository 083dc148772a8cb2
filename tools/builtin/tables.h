// The built-in classes as machine code: the text that runtime/typedef/tables.cpp includes.
#pragma once
#include "tools/builtin/declarations.h"

namespace kx::typedefs {

// Throws a std::runtime_error for a script with a statement that has no form in C++.
std::string machine_code_tables(const Declarations&);

}  // namespace kx::typedefs
