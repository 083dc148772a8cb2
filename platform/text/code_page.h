// What the code page of the settings is called in files that others read.
#pragma once
#include <string>

namespace kx {

std::string ansi_code_page_label();  // "windows-1252", "IBM850", "Shift_JIS", "UTF-8"

}  // namespace kx
