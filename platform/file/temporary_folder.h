// A new, empty folder for files that are needed for a while. It is deleted together with the object, and so is all that
// is in it.
#pragma once
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <system_error>

#include "platform/text/text.h"

namespace kx {

class TemporaryFolder {
 public:
  TemporaryFolder() {
    std::string name = std::filesystem::temp_directory_path() / "kx-XXXXXX";
    if (!::mkdtemp(name.data())) throw std::system_error(errno, std::generic_category(), name);
    path_ = name;
  }
  ~TemporaryFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;
  const std::filesystem::path& path() const { return path_; }
  // The path of a file in the folder, as scripts have it.
  std::u16string file(const std::string& name) const { return to_utf16((path_ / name).string()); }

 private:
  std::filesystem::path path_;
};

}  // namespace kx
