// Reads text in the code page that a file names, whatever the process's own code page is. Defined in encoding.cpp.
#pragma once
#include <string>
#include <string_view>

namespace kx {

// `page` is a number such as 1252. Bytes without a character become U+FFFD; an unknown page is read as Latin-1.
std::u16string from_code_page(std::string_view bytes, int page);

}  // namespace kx
