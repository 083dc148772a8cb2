// The running program and its file.
#pragma once
#include <string>

namespace kx {

// Where the program was started from. Another file may have taken that place meanwhile.
const std::string& program_path();
// What to open in order to read the file at `path`. For program_path() that is the file which is running, though it may
// have lost its name; for others it is the path itself.
std::string file_to_read(const std::string& path);

// Whether the runtime is in somebody else's program, which may have windows and a main loop of its own. Programs of
// ours say so when they begin.
bool is_embedded();
void set_own_program();

// For the beginning of a program. If it was started without standard output or another standard file, the next file
// that it opens would get that number, and what is printed would go into this file. After this call printing fails.
void occupy_standard_files();

}  // namespace kx
