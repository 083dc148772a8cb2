// A document as RTF and as HTML.
#pragma once
#include "features/richtext/model/document.h"

namespace kx::richtext {

// A file ends its last paragraph like any other. In a part of a text, such as the clipboard has, the end of a paragraph
// is followed by one more, which may be empty.
enum class Extent : uint8_t { part, file };

// What the text doesn't say of its page is taken from `page`. Nothing when it is no RTF, or damaged, or beyond a limit.
std::optional<Document> read_rtf(std::string_view bytes, Extent, const PageSetup& page = {});
// Reads the RTF that a script has as a text, in which any character may stand for itself.
std::optional<Document> read_rtf(Text, Extent, const PageSetup& page = {});

std::string write_rtf(const Document&, Extent, bool with_page = true);  // all ASCII
std::u16string write_html(const Document&, Text title, Text charset);

}  // namespace kx::richtext
