// Instructions that convert values which don't fit into a word: decimals, texts, and values from variables of type any.
// Each works on the slot that lies op[1] below the top.
#include "runtime/engine/engine.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/slow.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// Converts between numeric types, one of which is decimal.
template <uint16_t type>
int32_t number(ObThis* s, Slot* top, const uint16_t* op) {
  force_type(s, top[-op[1]], type);
  return 1;
}

// For instructions such as SM_CONV_DBL_RVALUE_TO_PTR, which ask for a pointer to a number. Nothing needs such a
// pointer, so the number stays in its slot.
int32_t nothing(ObThis*, Slot*, const uint16_t*) { return 1; }

// ---- Text

int32_t string_to_char(ObThis* s, Slot* top, const uint16_t* op) {
  Slot& slot = top[-op[1]];
  const bool null = slot.node.is_null();
  const std::u16string_view text = text_in(slot);
  const char16_t first = text.empty() ? u'\0' : text[0];
  drop_temporary(s, slot);
  slot.node = node_character(first);
  if (null) slot.node.flags |= flag_null;
  return 1;
}

int32_t char_to_string(ObThis* s, Slot* top, const uint16_t* op) {
  OBDATA& value = top[-op[1]].node;
  value = value.is_null() ? node_null(type_string) : ot_get_string_from_char(s, char16_t(value.u));
  return 1;
}

int32_t string_to_array(ObThis* s, Slot* top, const uint16_t* op) {
  Slot& slot = top[-op[1]];
  OBDATA array = node_array(nullptr, type_character);
  if (!slot.node.is_null()) array = ot_create_chararray_from_string(s, text_in(slot));
  drop_temporary(s, slot);
  slot.node = array;
  return 1;
}

// The bounds of the array lie on top of the stack, the lower one above the upper one.
int32_t string_to_bounded_array(ObThis* s, Slot* top, const uint16_t* op) {
  Slot& slot = top[-op[1]];
  const ArrayBound bounds{int32_t(top[-1].node.u), int32_t(top[-2].node.u)};
  const OBDATA array = ot_create_bounded_chararray_from_string(s, text_in(slot), bounds);
  drop_temporary(s, slot);
  slot.node = array;
  return 1;
}

int32_t array_to_string(ObThis* s, Slot* top, const uint16_t* op) {
  Slot& slot = top[-op[1]];
  const bool has_items = slot.node.is_array() && slot.node.array;
  OBDATA text = node_null(type_string);
  if (has_items && !slot.node.is_null()) text = node_string(s, ot_get_string_from_chararray(*slot.node.array));
  drop_temporary(s, slot);
  slot.node = text;
  return 1;
}

// ---- Out of any

template <uint16_t type>
int32_t from_any(ObThis* s, Slot* top, const uint16_t* op) {
  const int32_t go_on = convert_to_any(s, top[-op[1]], class_handle(no_group, type));
  force_type(s, top[-op[1]], type);  // after an error a finally part may go on, and finds a null of this type
  return go_on;
}

// The class that the running code means by this id: a built-in one, or one as the code's group numbers it.
OB_CLASS_HNDL named_class(ObThis* s, uint16_t id) {
  const bool built_in = class_kind(id) == ClassKind::system;
  const uint16_t group = built_in ? s->typedef_group_id : running_group(s)->id;
  return class_handle(group, id);
}

int32_t from_any_to_class(ObThis* s, Slot* top, const uint16_t* op) {
  return convert_to_any(s, top[-op[1]], named_class(s, op[2]));
}

// An object is passed or returned as one of a class that descends from the declared class of its variable. Checks the
// object's own class, and copies the object if it is a structure.
int32_t to_descendant(ObThis* s, Slot* top, const uint16_t* op) {
  const OBDATA& value = top[-op[1]].node;
  if (!value.is_object() || !value.object) return 1;
  if (!ot_check_obinst_assign(s, value.object, named_class(s, op[2]))) return 0;
  return from_any_to_class(s, top, op);
}

}  // namespace

void add_convert_handlers(Handler* by_opcode) {
#define OP KX_ADD_HANDLER
#define IN_CONVERT(...) __VA_ARGS__
#include "runtime/engine/opcodes.inc"
}

}  // namespace kx
