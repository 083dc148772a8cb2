// What the files of this folder share.
#pragma once
#include "runtime/classes/classes.h"
#include "runtime/engine/engine.h"
#include "runtime/values/values.h"

namespace kx {

// Whether a blob is declared with a length. The node says so in the bits in which the node of a decimal has its number
// of places.
inline bool has_fixed_length(const OBDATA& n) { return n.type == type_blob && n.places() == 1; }

// Puts the object into an empty place and counts the place as its holder. Defined in storage.cpp, like free_value.
void hold_object(ObThis*, OBDATA& place, OB_OBJECT_BASE* object);
// Frees what a value owns that was to be handed on, but isn't needed any more. Such a value doesn't hold its object,
// but if nobody else holds the object, the object ends.
void free_value(ObThis*, OBDATA value);

// -1, 0 or 1, as the first value is less than, equal to or greater than the second.
template <class T>
int sign_of(T x, T y) {
  if (x < y) return -1;
  return x > y ? 1 : 0;
}

// An operand that an operation has taken over. What it owns is freed at the end of the operation, unless take() has
// given it to somebody else.
class OwnedOperand {
 public:
  OwnedOperand(ObThis* s, OBDATA value) : value(value), session_(s) {}
  ~OwnedOperand() {
    // A call that ran while the other operand was computed may have held the object, and so changed the value's mark.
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

// A blob begins with its length, and a zero byte follows its own bytes.
constexpr size_t length_bytes = sizeof(uint32_t);

// ---- arrays.cpp

// What a new item begins as. If `flags` is 0, the item has the flags of the declared type.
OBDATA empty_item(ObThis*, OB_CLASS_HNDL item, uint16_t flags = 0);
uint32_t count_items(std::span<const ArrayBound>);  // at most UINT32_MAX
// The first `left_to_caller` items are for the caller to fill; the others get their first values. Null after an error.
ScriptArray* make_array(ObThis*, const OBDATA& empty, std::span<const ArrayBound> bounds, uint32_t count,
                        uint32_t left_to_caller);
OBDATA array_node(ScriptArray*);  // a value of the array's own type

// What to answer after a function that has raised an error and only says that it failed: 1 when the script goes on, 0
// when the run is ending.
inline int32_t after_error(const ObThis* s) { return !s->engine.halt_flag(); }

// A number in another numeric type. A decimal result is borrowed from `room`, where the old number may lie. Defined in
// convert.cpp.
OBDATA convert_number(const OBDATA&, uint16_t type, Decimal& room);

// The value in a field's declared type, to be handed to setField. Defined in places.cpp.
OBDATA value_for_field(ObThis*, const OBDATA& declared, OBDATA value);

}  // namespace kx
