// The first byte of a value in a message; see values.h.
#pragma once
#include "runtime/model/value.h"

namespace kx {

// clang-format off
enum ValueTag : uint8_t {
  tag_variable = 0x78, tag_array = 0x79, tag_enumerated = 0x7A, tag_structure = 0x7C, tag_nothing = 0x7D,
  tag_object = 0x7E, tag_null = 0x80
};
// clang-format on
constexpr uint8_t bounded_items = 0x80;  // is added to the tag of the items if the array has bounds
constexpr int deepest_value = 64;        // how deeply values can be nested

// Simple types that a message can hold.
constexpr bool can_travel(uint16_t type) {
  const bool is_of_here = type >= type_cursor && type <= type_basictype;  // cursors and the like mean nothing elsewhere
  return type <= type_objhandle && !is_of_here;
}

}  // namespace kx
