// Paths as scripts and settings have them.
#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace kx {

// Backslashes separate like slashes, drives ("C:") are all the one tree of folders, and names of files that exist are
// found whatever their letter case.
std::string native_path(std::u16string_view path);
// Whether they are two spellings of one path: in another letter case it is the same, unless there are two such files.
bool same_path(std::u16string_view, std::u16string_view);

// Files as programs name them to each other: "file:///home/ann/my%20plan.txt".
std::string file_uri(std::string_view absolute_path);
std::optional<std::string> path_of_uri(std::string_view uri);  // nothing: it names no file

}  // namespace kx
