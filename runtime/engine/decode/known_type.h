// What the decoder knows of a value's type: a simple type code, or one of the kinds below, whose numbers lie above all
// of these codes.
#pragma once
#include "runtime/model/value.h"

namespace kx {

constexpr uint16_t known_object = 0x4000;
constexpr uint16_t known_enumerated = 0x4001;
constexpr uint16_t known_array = 0x4002;
constexpr uint16_t known_reference = 0x4003;
constexpr uint16_t unknown_type = 0xFFFF;

inline uint16_t known_type(const OBDATA& declared) {
  if (declared.is_reference()) return known_reference;
  if (declared.is_array()) return known_array;
  if (declared.type < first_class_type) return declared.type == type_any ? unknown_type : declared.type;
  return declared.is_enumerated() ? known_enumerated : known_object;
}

// Whether the argument fits the parameter without a conversion. A parameter by reference takes only a reference to a
// variable, and no other parameter takes such a reference. The argument is marked as a value of type any if the
// parameter has that type, else not.
inline bool fits_parameter(const OBDATA& declared, OBDATA& argument) {
  if (declared.is_reference() || argument.is_reference()) return declared.is_reference() && argument.is_reference();
  const bool any = declared.type == type_any && !declared.is_array();
  argument.flags = uint16_t(any ? argument.flags | flag_any : argument.flags & ~flag_any);
  return any || known_type(declared) == known_type(argument);
}

// Two types of numbers have the same width if an assignment may store a number of one type in a place of the other
// type. The width is the size in bits, plus one for reals, since an integer can't be stored in place of a real. It is 0
// for types that aren't numbers.
inline int width_of(uint16_t type) {
  // clang-format off
  switch (type) {
    case type_integer: case type_uint: case type_boolean: case type_character: case known_enumerated: return 16;
    case type_long: case type_ulong: case type_objhandle: return 32;
    case type_real: return 33;
    case type_longlong: return 64;
    case type_double: return 65;
    default: return 0;
  }
  // clang-format on
}
// Whether values of the type lie in the node itself, as numbers do. Then there is nothing to release.
inline bool held_in_node(uint16_t type) {
  if (type >= type_code_count) return type == known_enumerated;
  return !held_by_pointer(type) && type != type_any && type != type_void;
}

}  // namespace kx
