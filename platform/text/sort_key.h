// For sorting many texts: bytes that compare as compare_text compares the texts.
#pragma once
#include <string>
#include <string_view>

namespace kx {

// The key ends with its only byte 0.
void append_sort_key(std::u16string_view text, std::string& keys);

}  // namespace kx
