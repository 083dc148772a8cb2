// Any bytes as RTF. What is read can be laid out, and what is written of it reads back with the same text.
#include <cstdlib>

#include "features/richtext/formats/formats.h"
#include "features/richtext/layout/pages.h"

using namespace kx::richtext;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  std::string bytes(reinterpret_cast<const char*>(data), size);
  if (!bytes.starts_with("{\\rtf")) bytes = "{\\rtf1 " + bytes + "}";
  const std::optional<Document> read = read_rtf(bytes, Extent::file);
  if (!read) return 0;
  const std::optional<Document> again = read_rtf(write_rtf(*read, Extent::file), Extent::file);
  if (!again || !std::ranges::equal(read->bands[detail], again->bands[detail], {}, &Paragraph::text, &Paragraph::text))
    std::abort();
  write_html(*read, u"", u"utf-8");
  if (size < 400 && size % 4 == 0) {  // layout is slow beside reading
    kx::draw::Surface surface({100, 100});
    kx::draw::Canvas canvas = surface.canvas();
    Pages(*read, {300, 300}, true).paint(canvas, 1, *read);
  }
  return 0;
}
