// Starting other programs.
#pragma once
#include <string>
#include <vector>

namespace kx {

// The program and its arguments, as they stand; nobody waits for its end. False when there is no such program.
bool start_program(std::vector<std::string> words);

}  // namespace kx
