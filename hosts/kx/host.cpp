// kx host: serves script classes as components. Only this command opens their library.
#include "hosts/kx/commands.h"
#include "platform/memory/reserve.h"

namespace kx {

int host_command(Words words) {
  if (words.size() < 2 || words.size() > 3) throw CommandError("kx host: an address and a folder are needed");
  use_memory_sparingly();
  using Serve = int (*)(const char* address, const char* folder, const char* settings);
  const auto serve = reinterpret_cast<Serve>(needed_function(u"libkxcomponents.so", "kx_host_components"));
  const UnreadOutput output;
  return serve(words[0], words[1], words.size() > 2 ? words[2] : "");
}

}  // namespace kx
