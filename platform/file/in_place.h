// Files whose folder is closed to the user, and those that are mounted singly. They can be written, but not replaced.
#pragma once
#include <string>

namespace kx {

// False when FileReplacement is going to overwrite the file with the new version. Whoever reads it piece by piece at
// that time finds half of each.
bool is_replaceable(const std::string& path);

}  // namespace kx
