// For sorting many texts: bytes that compare as compare_text compares the texts.
#pragma once
#include <string>
#include <string_view>

namespace kx {

// Appends the text's key to `keys`. The key's last byte is 0, and no other one is.
void append_sort_key(std::u16string_view text, std::string& keys);

}  // namespace kx
