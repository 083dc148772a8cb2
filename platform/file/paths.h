// Paths as scripts and settings have them.
#pragma once
#include <string>
#include <string_view>

namespace kx {

// Backslashes separate like slashes, drives ("C:") are all the one tree of folders, and names of files that exist are
// found whatever their letter case.
std::string native_path(std::u16string_view path);

}  // namespace kx
