// Files of ink: whatever is read must be written and read again unchanged.
#include <cstdlib>

#include "platform/toolkit/ink/ink_file.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace kx::ui;
  const std::optional<Ink> ink = read_ink({data, size});
  if (ink && read_ink(write_ink(*ink, InkFormat::base64, InkPacking::usual)) != ink) std::abort();
  return 0;
}
