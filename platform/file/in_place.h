// Some files can be written, but not replaced by another one of the same name: those whose folder is closed to the
// user, and those that are mounted singly.
#pragma once
#include <string>

namespace kx {

// False for such a file. FileReplacement (safe_update.h) then overwrites it with the new version, and whoever reads it
// piece by piece at that time finds half of each.
bool is_replaceable(const std::string& path);

}  // namespace kx
