// What p-code says of the fields and functions that it uses: records among the constants of a routine.
#pragma once
#include <cstdint>

namespace kx {

// Stands in place of a member's number. Then every use finds the member by name, or fails and tells that name.
constexpr uint16_t found_by_name = 0xFFFF;

// Names and signatures are texts among the same constants; a record says where each lies.
struct FieldRef {
  uint32_t name;
  uint16_t index;  // of the field in its object
};
struct CallRef {
  uint16_t slot;
  uint16_t type;  // the ancestor whose version is to run; no_class: the object decides
  uint32_t name;
};

// The compiler writes these longer forms, by which a member is found again when its class has changed. All groups with
// a face have them.
struct FieldBinding {
  uint32_t name;
  uint16_t index;
  uint16_t asked_class;  // of the expression in front of the dot
  uint32_t shape;        // a number for the field's type, as shape_of_entry makes it
};
struct CallBinding {
  CallRef call;
  uint32_t signature;
  uint16_t asked_class;
  uint16_t unused = 0;
};

}  // namespace kx
