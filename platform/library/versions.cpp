#include "platform/library/versions.h"

#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>

#include "platform/file/shortage.h"
#include "platform/file/whole_file.h"

namespace kx {

// The list has the path of each library, between zeros. Files that have gone since may still stand there.
std::vector<int> listed_versions(const VersionRange& wanted) {
  const std::string list = read_whole_file("/etc/ld.so.cache").value_or("");
  const std::string name = "/" + std::string(wanted.file);
  std::vector<int> versions;
  for (size_t at = list.find(name); at != list.npos; at = list.find(name, at + 1)) {
    const char* const path = list.c_str() + (list.rfind('\0', at) + 1);
    const int version = std::atoi(list.c_str() + at + name.size());
    const bool known = version >= wanted.oldest && version <= wanted.latest;
    if (known && ::access(path, R_OK) == 0) versions.push_back(version);
  }
  std::ranges::sort(versions, std::greater());
  return versions;
}

void* open_newest(const VersionRange& wanted, const std::function<bool(void* library, int version)>& suits) {
  void* found = nullptr;
  const auto is_there = [&](int version) {
    found = ::dlopen((std::string(wanted.file) + std::to_string(version)).c_str(), RTLD_LAZY);
    if (found && suits(found, version)) return true;
    if (found) ::dlclose(found);
    found = nullptr;
    return false;
  };
  const auto search = [&] {
    if (std::ranges::any_of(listed_versions(wanted), is_there)) return;
    // The loader knows further places, such as those of LD_LIBRARY_PATH.
    for (int version = wanted.latest; version >= wanted.oldest; --version) {
      if (is_there(version)) return;
    }
  };
  search();
  if (!found) with_own_descriptors(search);
  return found;
}

}  // namespace kx
