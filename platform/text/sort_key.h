// Keys for sorting many texts: bytes that have the same order as the texts have for compare_text (compare.cpp).
#pragma once
#include <string>
#include <string_view>

namespace kx {

// Appends the text's key to `keys`. The key's last byte is 0, and no other byte of the key is 0.
void append_sort_key(std::u16string_view text, std::string& keys);

}  // namespace kx
