// Files as scripts know them: whoever opens one may keep others out, open files can't be deleted or moved, and nothing
// takes an existing file's place unless asked to.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "platform/file/descriptor.h"

namespace kx {

// The absolute path of a file, existing or not. Nothing for an empty name and for paths of 260 characters and more,
// which scripts have no room for.
std::optional<std::string> full_path(std::u16string_view name);
std::u16string current_folder();  // empty when it is gone, or too long
// The full path of an existing file. A bare name is looked for in the program's folder, the current one, and those of
// the PATH.
std::optional<std::string> find_file(std::u16string_view name);

// What somebody does with a file, and what he lets others do meanwhile.
struct FileUse {
  bool read = true;
  bool write = false;
  bool create = false;
  bool others_read = true;  // what others may do while the file is open
  bool others_write = true;
};
// Gives an empty descriptor when there is no such file, it is a folder or a pipe, or its other users and this one
// exclude each other: in this program or another one.
FileDescriptor open_shared(const std::string& path, const FileUse& use);

// False when the file is in use, or it can't be done for another reason.
bool delete_file(const std::string& path);
bool copy_file(const std::string& from, const std::string& to, bool replace);
bool move_file(const std::string& from, const std::string& to);

}  // namespace kx
