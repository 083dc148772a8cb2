// kx host: serves script classes as components. Only this command opens their library.
#include <dlfcn.h>

#include "hosts/kx/commands.h"
#include "platform/library/modules.h"
#include "platform/memory/reserve.h"

namespace kx {

int host_command(Words words) {
  if (words.size() < 2 || words.size() > 3) throw CommandError("kx host: an address and a folder, please");
  fit_into_limit();
  void* const library = load_own_library("libkxcomponents.so");
  void* const function = library ? dlsym(library, "kx_host_components") : nullptr;
  if (!function) throw CommandError("libkxcomponents.so isn't beside this program");
  const UnreadOutput output;
  reinterpret_cast<void (*)(const char*, const char*, const char*)>(function)(words[0], words[1],
                                                                              words.size() > 2 ? words[2] : "");
  return 0;
}

}  // namespace kx
