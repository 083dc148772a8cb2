// Types as the compiler handles them.
#pragma once
#include <cstdint>
#include <span>

#include "runtime/model/array.h"

namespace kx::compiler {

// The type of an expression with an error, which has been reported. No simple type or class has this number.
constexpr uint16_t type_unknown = 0x3FFF;

// What a variable is declared as, or what an expression gives.
struct Type {
  uint16_t id = type_void;    // the code of a simple type, or a class's number in the group that declares the class
  uint16_t group = no_group;  // of a class: the group that declares it
  uint8_t places = 31;  // of a decimal: digits after the point, 31 for any number. Of a blob: 1 if its length is fixed
  uint16_t size = 0;    // of a blob of fixed length
  bool is_array = false;
  bool enumerated = false;
  bool structure = false;              // a class of which each variable makes and owns an object
  std::span<const ArrayBound> bounds;  // of an array with fixed bounds

  Type() = default;
  constexpr Type(uint16_t code) : id(code) {}

  bool known() const { return id != type_unknown; }
  bool is_class() const { return id >= first_class_type; }
  bool is_void() const { return id == type_void && !is_array; }
  bool is_any() const { return id == type_any && !is_array; }
  bool is_object() const { return is_class() && !enumerated && !is_array; }
  bool is_numeric() const;
  bool is_whole() const {
    if (is_array) return false;
    switch (id) {
      case type_integer:
      case type_uint:
      case type_long:
      case type_ulong:
      case type_longlong: return true;
      default: return false;
    }
  }
  bool is_text() const { return !is_array && (id == type_string || id == type_character); }
  bool is_character_array() const { return is_array && id == type_character; }
  bool is_boolean() const { return id == type_boolean && !is_array; }
  bool is_enumerated() const { return enumerated && !is_array; }
  // Whether values of the type lie in memory of their own, which has to be freed.
  bool on_heap() const {
    if (is_array) return true;
    switch (id) {
      case type_string:
      case type_blob:
      case type_date:
      case type_time:
      case type_datetime: return true;
      default: return false;
    }
  }
  // Whether the types are the same apart from one being an array: long and long[]. Classes of different groups may have
  // the same id, so the group counts, too.
  bool same_class(const Type& other) const {
    if (id != other.id) return false;
    return id < first_class_type || group == other.group;
  }
  bool same(const Type& other) const { return same_class(other) && is_array == other.is_array; }
  Type item() const {
    Type t = *this;
    t.is_array = false;
    t.bounds = {};
    return t;
  }
};

// The type in which two numbers are added, multiplied and so on: the one that comes later among long, ulong, longlong,
// decimal, real and double.
uint16_t promoted(uint16_t a, uint16_t b);

}  // namespace kx::compiler
