// The file of the running program.
#pragma once
#include <string>

namespace kx {

// Where the program was started from. Another file may have taken that place meanwhile.
const std::string& program_path();
// What to open in order to read the file at `path`. For program_path() that is the file which is running, though it may
// have lost its name; for others it is the path itself.
std::string file_to_read(const std::string& path);

}  // namespace kx
