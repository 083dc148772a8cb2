// Opens the two libraries of ICU. The second one, which has the collator, is only opened for programs that need more
// than letters and code pages.
#include "platform/text/icu.h"

#include <dlfcn.h>

#include <cstdio>
#include <stdexcept>

#include "platform/file/shortage.h"
#include "platform/library/versions.h"

namespace kx {
namespace {

constexpr VersionRange versions{.file = "libicuuc.so.", .oldest = 57, .latest = 199};
constexpr const char* nothing_found =
    "ICU is missing: there is no libicuuc.so of any version. Debian's package is libicu72, libicu76 or the like";

struct Icu {
  void* library;
  std::string version;
};

const Icu& icu() {
  static const Icu the_one = [] {
    Icu found;
    found.library = open_newest(versions, [&](void*, int version) {
      found.version = std::to_string(version);
      return true;
    });
    if (!found.library) throw std::runtime_error(nothing_found);
    return found;
  }();
  return the_one;
}

}  // namespace

bool has_icu() {
  // The loader's list of libraries mostly names ICU. Then ICU needn't be opened here, which would take time.
  if (!listed_versions(versions).empty()) return true;
  try {
    icu();
    return true;
  } catch (const std::runtime_error& missing) {
    std::fprintf(stderr, "%s\n", missing.what());
    return false;
  }
}

void* icu_function(const char* name) {
  const std::string& version = icu().version;
  const std::string full_name = std::string(name) + "_" + version;
  if (void* const function = ::dlsym(icu().library, full_name.c_str())) return function;
  void* const second = open_needed_library(("libicui18n.so." + version).c_str());  // never closed
  if (!second) throw std::runtime_error(std::string("ICU can't be loaded: ") + ::dlerror());
  if (void* const function = ::dlsym(second, full_name.c_str())) return function;
  throw std::runtime_error("ICU " + version + " has no function " + name);
}

}  // namespace kx
