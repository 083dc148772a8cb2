// Some files can be written, but not replaced by another one of the same name: those whose folder is closed to the
// user, and those that are mounted singly.
#pragma once
#include <string>

namespace kx {

// False for such a file (safe_update.cpp). FileReplacement then overwrites it with the new version. Whoever reads the
// file piece by piece at that time finds parts of both versions.
bool is_replaceable(const std::string& path);

}  // namespace kx
