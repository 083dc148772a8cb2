// The name by which other programs know the code page that scripts call ANSI (text.h). It is written into files for
// these programs. Defined in encoding.cpp.
#pragma once
#include <string>

namespace kx {

std::string ansi_code_page_label();  // "windows-1252", "IBM850", "Shift_JIS", "UTF-8"

}  // namespace kx
