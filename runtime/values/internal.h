// What the files of this folder share. What borrowed and owned values are, and the other marks, is in
// runtime/model/value.h.
#pragma once
#include "runtime/classes/classes.h"
#include "runtime/engine/engine.h"
#include "runtime/values/values.h"

namespace kx {

// Whether a blob is declared with a length. The node says so in the bits in which the node of a decimal has its number
// of places.
inline bool has_fixed_length(const OBDATA& n) { return n.type == type_blob && n.places() == 1; }

// ---- storage.cpp

// Puts the object into an empty place, which holds the object from then on.
void hold_object(ObThis*, OBDATA& place, OB_OBJECT_BASE* object);
// Frees a value that no place has, such as the result of an operation. Nothing happens if the value is borrowed or
// null. Such a value isn't a holder of its object. So its object ends only if it has no holders.
void free_value(ObThis*, OBDATA value);

// ---- Operators

// -1, 0 or 1, as the first value is less than, equal to or greater than the second.
template <class T>
int sign_of(T x, T y) {
  if (x < y) return -1;
  return x > y ? 1 : 0;
}

// An operand that an operation has to free. It does so at its end, unless take() has given the value to somebody else.
class OwnedOperand {
 public:
  OwnedOperand(ObThis* s, OBDATA value) : value(value), session_(s) {}
  ~OwnedOperand() {
    // If a script ran while the other operand was computed, this node held its object meanwhile. That has changed the
    // mark, which would now keep free_value() from ending the object.
    if (value.is_object()) value.mark = mark_owned;
    free_value(session_, value);
  }
  OwnedOperand(const OwnedOperand&) = delete;
  OwnedOperand& operator=(const OwnedOperand&) = delete;
  const OBDATA* operator->() const { return &value; }
  const OBDATA& operator*() const { return value; }
  OBDATA take() { return std::exchange(value, {}); }
  OBDATA value;

 private:
  ObThis* session_;
};

constexpr size_t length_bytes = sizeof(uint32_t);  // in front of a blob's own bytes lies their number

// ---- arrays.cpp

// What new items of an array with that item type begin as. If `flags` is 0, they have the type's usual flags. `length`:
// of blobs that are declared with one.
OBDATA empty_item(ObThis*, OB_CLASS_HNDL item, uint16_t flags = 0, uint32_t length = 0);
uint32_t count_items(std::span<const ArrayBound>);  // of an array with these bounds; UINT32_MAX if there are more
// Makes an array with `count` items. The caller has to fill the first `left_to_caller` items; the others get their
// first values. Null after an error.
ScriptArray* make_array(ObThis*, const OBDATA& empty, std::span<const ArrayBound> bounds, uint32_t count,
                        uint32_t left_to_caller);
OBDATA array_node(ScriptArray*);  // the array as a value, which owns it

// What a function answers that has raised an error (see values.h): 1 when the script goes on, 0 when the run is ending.
inline int32_t after_error(const ObThis* s) { return !s->engine.halt_flag(); }

// The number in another numeric type. If that is decimal, the digits are written to `room`, and the result is borrowed
// from there. `room` may be the memory of the old number. Defined in convert.cpp.
OBDATA convert_number(const OBDATA&, uint16_t type, Decimal& room);

// The value, converted to the type with which a field is declared, for setField. Defined in places.cpp.
OBDATA value_for_field(ObThis*, const OBDATA& declared, OBDATA value);

}  // namespace kx
