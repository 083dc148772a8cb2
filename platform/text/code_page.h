// The name by which other programs know the code page that scripts call ANSI (text.h), for files that they read.
#pragma once
#include <string>

namespace kx {

std::string ansi_code_page_label();  // "windows-1252", "IBM850", "Shift_JIS", "UTF-8"

}  // namespace kx
