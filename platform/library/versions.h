// Libraries whose files have a number that changes with their releases ("libicuuc.so.72"), although the functions that
// are called here stay. The machine that an application runs on seldom has the one that this was built with.
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace kx {

struct VersionRange {
  std::string_view file;  // without the number: "libicuuc.so."
  int oldest;
  int latest;
};

// Those in the loader's own list of libraries, the newest first. There may be others.
std::vector<int> listed_versions(const VersionRange&);

// Opens the newest that is there and that `suits`, which is also told its number. It stays open. Null when there is
// none.
void* open_newest(const VersionRange&, const std::function<bool(void* library, int version)>& suits);

}  // namespace kx
