// What the files of this folder share.
#pragma once
#include "runtime/classes/classes.h"
#include "runtime/engine/engine.h"
#include "runtime/values/values.h"

namespace kx {

inline bool has_fixed_length(const OBDATA& n) { return n.type == type_blob && n.places() == 1; }

// Puts the object into an empty place and counts the place as its holder.
void hold_object(ObThis*, OBDATA& place, OB_OBJECT_BASE* object);
// Lets go of a value that nobody wants. Unlike a place it holds no object, but the last one to see an object ends it.
void free_value(ObThis*, OBDATA value);

// -1, 0 or 1, as the first value is less than, equal to or greater than the second.
template <class T>
int sign_of(T x, T y) {
  if (x < y) return -1;
  return x > y;
}

// What the operand or source of an operation owned is freed when the operation is left.
class OwnedOperand {
 public:
  OwnedOperand(ObThis* s, OBDATA value) : value(value), session_(s) {}
  ~OwnedOperand() {
    if (value.is_object()) value.mark = mark_owned;  // a call of the other operand may have held it meanwhile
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

// ---- Arrays

// What a new item begins as; flags 0 stand for those of the declared type.
OBDATA empty_item(ObThis*, OB_CLASS_HNDL item, uint16_t flags = 0);
uint32_t count_items(std::span<const ArrayBound>);  // at most UINT32_MAX
// The first `filled` items are left for the caller to fill; the others get their first values. Null after an error.
ScriptArray* make_array(ObThis*, const OBDATA& empty, std::span<const ArrayBound> bounds, uint32_t count,
                        uint32_t filled);
OBDATA array_node(ScriptArray*);  // a value of the array's own type

// What to answer after a function that has raised an error and only says that it failed.
inline int32_t after_error(const ObThis* s) { return !s->engine.halt_flag(); }

// A number in another numeric type; a decimal lies in `room` and is borrowed from there, which may be its old place.
OBDATA convert_number(const OBDATA&, uint16_t type, Decimal& room);

// The value in a field's declared type, to be handed to setField.
OBDATA value_for_field(ObThis*, const OBDATA& declared, OBDATA value);

}  // namespace kx
