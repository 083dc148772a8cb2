// The file of the running program.
#pragma once
#include <string>

namespace kx {

// Where it was started from, though another one may have taken that place meanwhile. To read its own file, open what
// file_to_read() answers for the path.
const std::string& program_path();
std::string file_to_read(const std::string& path);

}  // namespace kx
