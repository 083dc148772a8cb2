// INI files and the registry's file.
#include <sys/mman.h>
#include <unistd.h>

#include "platform/settings/settings.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const int file = memfd_create("settings", 0);
  static const std::string path = "/proc/self/fd/" + std::to_string(file);
  if (ftruncate(file, 0) != 0 || pwrite(file, data, size, 0) != ssize_t(size)) return 0;
  kx::ini_get(path, u"a", u"k");
  kx::Registry registry(path);
  if (const auto keys = registry.keys(u"HKEY_USERS"))
    for (const std::u16string& key : *keys)
      if (!registry.values(u"HKEY_USERS\\" + key)) __builtin_trap();
  return 0;
}
