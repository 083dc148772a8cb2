// A document as RTF and as HTML.
#pragma once
#include "features/richtext/model/document.h"

namespace kx::richtext {

// Whether RTF is a whole file or a part of a text, such as the clipboard has. In a file every paragraph ends with \par,
// the last one, too. In a part, \par only stands between paragraphs: after it there is always another paragraph, which
// may be empty.
enum class Extent : uint8_t { part, file };

// Paper and margins that the RTF doesn't mention are taken from `page`. Nothing when the bytes are no RTF, are damaged,
// or ask for more than a limit allows.
std::optional<Document> read_rtf(std::string_view bytes, Extent, const PageSetup& page = {});
// Reads the RTF that a script has as a text, in which any character may stand for itself.
std::optional<Document> read_rtf(Text, Extent, const PageSetup& page = {});

std::string write_rtf(const Document&, Extent, bool with_page = true);  // with paper and margins, if wanted; all ASCII
std::u16string write_html(const Document&, Text title, Text charset);   // `charset`: how the file will be encoded

}  // namespace kx::richtext
