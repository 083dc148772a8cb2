// Opens the libraries of ICU: the one with the collator only for who needs more than letters and code pages.
#include "platform/text/icu.h"

#include <dlfcn.h>
#include <unicode/uvernum.h>

#include <stdexcept>
#include <string>

#include "platform/file/shortage.h"

namespace kx {

void* icu_function(const char* name) {
  for (const char* file : {"libicuuc.so." U_ICU_VERSION_SHORT, "libicui18n.so." U_ICU_VERSION_SHORT}) {
    void* library = open_needed_library(file);  // stays open for good
    if (!library) throw std::runtime_error(std::string("ICU can't be loaded: ") + ::dlerror());
    if (void* function = ::dlsym(library, name)) return function;
  }
  throw std::runtime_error(std::string("ICU has no function ") + name);
}

}  // namespace kx
