// Finds the libraries of ICU. Each release has its number in the names of its files and functions, and the machine that
// an application runs on seldom has the one that this was built with.
#include "platform/text/icu.h"

#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>
#include <vector>

#include "platform/file/shortage.h"
#include "platform/file/whole_file.h"

namespace kx {
namespace {

constexpr int oldest = 57;  // with all functions that are called here
constexpr int latest = 199;
constexpr const char* nothing_found =
    "ICU is missing: there is no libicuuc.so of any version. Debian's package is libicu72, libicu76 or the like";

// Those in the loader's own list of libraries, the newest first. The list has their paths, each before a zero; files
// that have gone since may still stand there.
std::vector<int> listed_versions() {
  const std::string list = read_whole_file("/etc/ld.so.cache").value_or("");
  constexpr std::string_view name = "/libicuuc.so.";
  std::vector<int> versions;
  for (size_t at = list.find(name); at != list.npos; at = list.find(name, at + 1)) {
    const size_t start = list.rfind('\0', at) + 1;
    const int version = std::atoi(list.c_str() + at + name.size());
    if (version >= oldest && ::access(list.c_str() + start, R_OK) == 0) versions.push_back(version);
  }
  std::ranges::sort(versions, std::greater());
  return versions;
}

struct Icu {
  int version = 0;
  void* library = nullptr;  // stays open for good

  bool open(int wanted) {
    library = ::dlopen(("libicuuc.so." + std::to_string(wanted)).c_str(), RTLD_LAZY);
    version = wanted;
    return library;
  }
};

Icu find_icu() {
  Icu found;
  const auto is_there = [&](int version) { return found.open(version); };
  if (std::ranges::any_of(listed_versions(), is_there)) return found;
  // The loader knows further places, such as those of LD_LIBRARY_PATH.
  for (int version = latest; version >= oldest; --version) {
    if (found.open(version)) return found;
  }
  return {};
}

const Icu& icu() {
  static const Icu the_one = [] {
    Icu found = find_icu();
    if (!found.library) with_own_descriptors([&] { found = find_icu(); });
    if (!found.library) throw std::runtime_error(nothing_found);
    return found;
  }();
  return the_one;
}

}  // namespace

const char* missing_icu() {
  if (!listed_versions().empty()) return nullptr;
  try {
    icu();
    return nullptr;
  } catch (const std::runtime_error&) {
    return nothing_found;
  }
}

void* icu_function(const char* name) {
  const std::string number = std::to_string(icu().version), full_name = name + ("_" + number);
  if (void* const function = ::dlsym(icu().library, full_name.c_str())) return function;
  // Opened only for who needs more than letters and code pages.
  void* const rest = open_needed_library(("libicui18n.so." + number).c_str());
  if (!rest) throw std::runtime_error(std::string("ICU can't be loaded: ") + ::dlerror());
  if (void* const function = ::dlsym(rest, full_name.c_str())) return function;
  throw std::runtime_error("ICU " + number + " has no function " + name);
}

}  // namespace kx
