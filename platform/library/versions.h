// Libraries whose files have a number that changes with their releases ("libicuuc.so.72"), although the functions that
// this system calls stay the same. The machine on which an application runs seldom has the release with which this
// system was built.
#pragma once
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace kx {

// The releases of a library that can be used.
struct VersionRange {
  std::string_view file;  // without the number: "libicuuc.so."
  int oldest;
  int latest;
};

// The numbers of the releases that stand in the loader's own list of libraries, the newest first. Further releases may
// be installed in places that only a search finds.
std::vector<int> listed_versions(const VersionRange&);

// Opens the newest release for which `suits` says yes, and leaves it open. Null when there is none.
void* open_newest(const VersionRange&, const std::function<bool(void* library, int version)>& suits);

}  // namespace kx
