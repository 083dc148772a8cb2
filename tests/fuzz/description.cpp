// What an extension says of its classes.
#include "features/extension/import/description.h"

#include "platform/text/text.h"

// Parses the input as a class description, once bare and then after beginnings that lead straight
// into a parameter list, an event or the global functions.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::u16string text = kx::to_utf16({reinterpret_cast<const char*>(data), size});
  for (const char16_t* start :
       {u"", u"class a from b\nfunction long f(", u"class a from b\nevent ", u"globalfunctions\n"})
    kx::extension::parse_description(start + text);
  return 0;
}
