// 16-byte identifiers of classes, interfaces and request queues.
#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace kx {

struct Guid {
  uint32_t data1 = 0;
  uint16_t data2 = 0;
  uint16_t data3 = 0;
  std::array<uint8_t, 8> data4{};
  bool operator==(const Guid&) const = default;
};
static_assert(sizeof(Guid) == 16);

Guid new_guid();                           // random
std::u16string guid_text(const Guid& id);  // "{6B29FC40-CA47-1067-B31D-00DD010662DA}"
// Blanks in front and anything after the closing brace are ignored; each number ends at the first character that is no
// hexadecimal digit. Nothing when the braces and dashes are not in their places.
std::optional<Guid> parse_guid(std::u16string_view text);

}  // namespace kx
