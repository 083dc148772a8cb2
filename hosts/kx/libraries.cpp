// Finds functions in the system's other libraries for the commands.
#include "hosts/kx/commands.h"
#include "platform/library/modules.h"
#include "platform/text/text.h"

namespace kx {

void* needed_function(std::u16string_view library, std::string_view name) {
  void* const function = lasting_function(library, name);
  if (!function) throw CommandError(to_utf8(missing_library(library)) + " can't be loaded");
  return function;
}

}  // namespace kx
