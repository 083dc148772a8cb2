#include "platform/library/versions.h"

#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>

#include "platform/file/shortage.h"
#include "platform/file/whole_file.h"

namespace kx {

// The loader's list is a file that has the path of each library, with zero bytes between them. The list may still name
// files that have gone.
std::vector<int> listed_versions(const VersionRange& wanted) {
  const std::string list = read_whole_file("/etc/ld.so.cache").value_or("");
  const std::string name = "/" + std::string(wanted.file);  // such as "/libicuuc.so.", which the version follows
  std::vector<int> versions;
  for (size_t at = list.find(name); at != list.npos; at = list.find(name, at + 1)) {
    const char* const path = list.c_str() + (list.rfind('\0', at) + 1);
    const int version = std::atoi(list.c_str() + at + name.size());
    const bool is_wanted = version >= wanted.oldest && version <= wanted.latest;
    if (is_wanted && ::access(path, R_OK) == 0) versions.push_back(version);
  }
  std::ranges::sort(versions, std::greater());
  return versions;
}

void* open_newest(const VersionRange& wanted, const std::function<bool(void* library, int version)>& suits) {
  void* found = nullptr;
  // Leaves the library in `found` if it suits.
  const auto open_version = [&](int version) {
    found = ::dlopen((std::string(wanted.file) + std::to_string(version)).c_str(), RTLD_LAZY);
    if (found && suits(found, version)) return true;
    if (found) ::dlclose(found);
    found = nullptr;
    return false;
  };
  const auto search = [&] {
    if (std::ranges::any_of(listed_versions(wanted), open_version)) return;
    // The loader knows further places, such as those of LD_LIBRARY_PATH.
    for (int version = wanted.latest; version >= wanted.oldest; --version) {
      if (open_version(version)) return;
    }
  };
  search();
  if (!found) with_own_descriptors(search);  // the process may have no file descriptor left
  return found;
}

}  // namespace kx
