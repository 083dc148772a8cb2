// Makes the compiled groups that come with the machine known as a library.
#include <mutex>
#include <string>

#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/typedef/typedef.h"

namespace kx {

void publish_builtin_library() {
  static std::once_flag published;
  std::call_once(published, [] { publish_library(to_utf8(builtin_library), builtin_library_image()); });
}

}  // namespace kx
