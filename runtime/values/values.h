// Values: payloads, conversion, assignment, arrays, comparison, and the operators on type any.
//
// Who frees a value? A node either owns it or has borrowed it (see Mark in value.h). A function that gets an OBDATA by
// value takes an owned value over, so the caller no longer has to free it; of a borrowed value, the function copies
// what it has to keep. A function that gets a const OBDATA& only looks at the value.
//
// Functions that can raise a runtime error answer 1 when the script goes on, perhaps with a pending exception, and 0
// when the run is ending.
#pragma once
#include "platform/text/text.h"
#include "runtime/model/array.h"
#include "runtime/model/error.h"
#include "runtime/model/native.h"
#include "runtime/model/session.h"

namespace kx {

struct ArrayBounds;  // runtime/classes/groups.h

// ---- storage.cpp. New payloads: the memory of texts, blobs, decimals and dates

// Room for a text of this length; the terminator is set.
char16_t* ob_alloc_string(ObThis*, size_t length);
char16_t* ob_dup_string(ObThis*, std::u16string_view text);
uint8_t* ob_alloc_blob(ObThis*, size_t length);
uint8_t* ob_dup_blob(ObThis*, std::span<const uint8_t> bytes);

// Each of these makes a value with a payload of its own, a copy of what is given.
OBDATA node_string(ObThis*, std::u16string_view text);
OBDATA node_blob(ObThis*, std::span<const uint8_t> bytes);
OBDATA node_decimal(ObThis*, const Decimal& value);
OBDATA node_date(ObThis*, const DateTime& value, uint16_t type);

// ---- types.cpp

uint16_t ot_type_srch(std::u16string_view keyword);  // 0xFFFF: no simple type
std::u16string_view ot_get_class_name(ObThis*, uint16_t type, uint16_t group = no_group);
std::u16string_view ot_get_class_name(ObThis*, const OBDATA&);  // of an object: its own class
OBDATA class_name_value(ObThis*, const OBDATA&);                // the class name as a script gets it; null for a null
// The flags, and the whole node, with which a variable, field or item of that type begins.
uint16_t ot_type_node_flags(ObThis*, OB_CLASS_HNDL type);
OBDATA ot_init_node_for_type(ObThis*, OB_CLASS_HNDL type);
bool ot_class_compare(ObThis*, OB_CLASS_HNDL a, OB_CLASS_HNDL b);  // whether both handles mean the same class

struct DeclaredType {
  uint16_t type;
  uint16_t group = no_group;
  bool array = false;
  DeclaredType(uint16_t type, uint16_t group = no_group, bool array = false) : type(type), group(group), array(array) {}
  explicit DeclaredType(const OBDATA& n) : type(n.type), group(n.group), array(n.is_array()) {}
};
// Whether a value of type b may be passed or assigned to a place of type a. The answer is 0 if it may; 1 for arrays
// with other item types, 2 for other types, 3 for an array and a single value, 4 if one of them is no type. A place for
// objects also takes a value that is declared with an ancestor of the place's class, since its object may fit all the
// same. So the object itself has to be checked, too.
int ot_check_types(ObThis*, const DeclaredType& a, const DeclaredType& b);
bool ot_is_same_type(ObThis*, const DeclaredType& a, const DeclaredType& b);
uint16_t ot_math_type_convert(uint16_t a, uint16_t b);  // the type in which a and b are combined

// ---- storage.cpp. Freeing and copying values

inline bool is_structure(const OBDATA& n) { return n.is_object() && n.flags & flag_autoinstantiate; }
// Whether the node has a text, blob, decimal or date of its own.
inline bool owns_payload(const OBDATA& n) {
  // One comparison tells that the value is stored outside the node, is no array, and is no argument that belongs to the
  // caller.
  constexpr uint16_t telling = style_mask | flag_array | mode_mask;
  return n.mark == mark_owned && (n.flags & telling) == style_heap << style_shift && held_by_pointer(n.type);
}
// Empties the node, and frees its text, blob, decimal or date if the node owns it.
inline void ot_free_val_ptr(OBDATA& n) {
  if (owns_payload(n)) pool_free(n.p);
  n.u = 0;
}
void free_out_node_slow(ObThis*, OBDATA&);
// Releases whatever the node owns: payload, array with its items, the hold on an object. The node is empty afterwards.
inline void ot_free_out_node(ObThis* s, OBDATA& n) {
  if (n.u && ot_type_loc(n)) free_out_node_slow(s, n);
}
// Makes a bit copy of another node independent of it: the payload, array or structure is copied, and any other object
// is held. The node must be the place where the value stays.
void ot_copy_data_node(ObThis*, OBDATA&);
// Answers the value as one that its node owns. A borrowed payload or array is copied for that; what is owned stays as
// it is. An object is neither copied nor held.
OBDATA own_value(ObThis*, OBDATA value);
// Completes a new variable, field or item whose node can't just be a bit copy of its declared first value: makes the
// object of a structure, the bytes of a blob that is declared with a length, or the value of a variable of type any.
void ot_init_var_node(ObThis*, OBDATA&);
// Turns a value as libraries store it (style_constant), with an offset in the pool, into a usual value. Texts, blobs,
// decimals and dates are borrowed from the pool, so that bit copies of the node will do; an array is made anew.
OBDATA constant_value(ObThis*, const ConstPool&, const OBDATA& stored);

// ---- convert.cpp. Numbers from any numeric node. Numbers that are too large keep their low bits; null and other types
// read as 0.

int64_t ot_get_longlong_value(const OBDATA&);
inline int16_t ot_get_int_value(const OBDATA& n) { return int16_t(ot_get_longlong_value(n)); }
inline uint16_t ot_get_uint_value(const OBDATA& n) { return uint16_t(ot_get_longlong_value(n)); }
inline int32_t ot_get_long_value(const OBDATA& n) { return int32_t(ot_get_longlong_value(n)); }
inline uint32_t ot_get_ulong_value(const OBDATA& n) { return uint32_t(ot_get_longlong_value(n)); }
double ot_get_double_value(const OBDATA&);
float ot_get_float_value(const OBDATA&);
Decimal ot_get_dec_value(const OBDATA&);
char16_t ot_get_char_value(const OBDATA&);  // a character, or the first one of a string
// A string, a character or an array of characters.
std::u16string ot_get_string_value(const OBDATA&);

// Turns the value into another type, as it is done for arguments and for values of type any. This works between
// numbers, between string and character, and between string and array of characters. For all other types the answer is
// false. A null stays null.
bool convert_value(ObThis*, OT_EXPR_STACK_SLOT& value, uint16_t type, bool array = false);

// ---- text.cpp

OBDATA ot_get_string_from_char(ObThis*, char16_t c);  // character 0 gives the empty string
// Joins two texts or blobs. Both operands are taken over, and an owned `a` grows in place. The result is null if an
// operand is null.
OBDATA ot_string_cat(ObThis*, OBDATA a, OBDATA b);
OBDATA ot_binary_cat(ObThis*, OBDATA a, OBDATA b);
// Does place = first + second for two strings or two blobs, if `first` is what the place holds and can grow where it
// is. Otherwise the answer is false, and the operands still belong to the caller.
bool append_in_place(ObThis*, OBDATA& place, OBDATA first, OBDATA second);

// Whether the object is of the class or descends from it. Defined in types.cpp.
bool object_is_a(ObThis*, OB_OBJECT_BASE*, OB_CLASS_HNDL type);

// ---- assign.cpp. The target of an assignment is a variable, field or item, which keeps its flags and declared type.

int32_t ot_set_lvalue(ObThis*, OBDATA& target, OBDATA source, bool check_class = false);
// Whether the object is of that class or descends from it; raises error 23 if not.
bool ot_check_obinst_assign(ObThis*, OB_OBJECT_BASE*, OB_CLASS_HNDL type);

void ot_assign_lvalue_dec(ObThis*, OBDATA& target, const Decimal& value, bool null = false);
void assign_as_string(ObThis*, OBDATA& target, OBDATA value);  // also date, time, datetime
void ot_assign_lvalue_blob(ObThis*, OBDATA& target, OBDATA value);
void ot_assign_lvalue_array(ObThis*, OBDATA& target, OBDATA value);
void ot_assign_lvalue_any(ObThis*, OBDATA& target, OBDATA value);
// Rounds a decimal argument, or the items of an array, to the places of its parameter. A blob loses its fixed length.
void fit_argument(ObThis*, OBDATA& argument, const OBDATA& parameter);
// Stores the object in place of the old one, which ends if nobody else holds it.
void ot_assign_lvalue_obinst(ObThis*, OBDATA& target, OB_OBJECT_BASE* object);
// Assigns the object after checking its class (error 23); a structure is copied.
int32_t ot_assign_obinst_checked(ObThis*, OBDATA& target, OB_OBJECT_BASE* object);

// ---- places.cpp. Arguments by reference. A package (RefPackage) says where the place is. `notify`: when the field is
// changed, the control that shows it is told. `in_slot`: the package stays on the value stack. If it is to leave the
// stack all the same, take_out_ref_package must be called first.

// `declared_type` is type_any for a variable that is declared as any, whatever it holds.
RefPackage* ot_build_simple_refpak(ObThis*, OBDATA& place, uint16_t declared_type);
RefPackage* ot_build_field_refpak(ObThis*, OB_OBJECT_BASE* object, uint32_t field, bool notify, bool in_slot = false);
RefPackage* ot_build_field_item_refpak(ObThis*, OB_OBJECT_BASE* object, uint32_t field, uint32_t item,
                                       bool in_slot = false);
void take_out_ref_package(RefPackage&);
RefPackage* build_item_ref(ObThis*, OBDATA& array_place, uint32_t item);
// A package for an item of an array that has come by reference itself; null when the package `array` leads to no array.
RefPackage* build_item_ref(ObThis*, RefPackage& array, uint32_t item);
void free_ref_package(ObThis*, RefPackage*);
// The place to which the package leads. Null after an error: its object is gone, or its item is out of bounds.
OBDATA* referred_place(ObThis*, RefPackage&);

// Stores through a package and tells a live control of it.
int32_t ot_assign_ref_any(ObThis*, RefPackage*, OBDATA value);
inline int32_t ot_assign_ref_int(ObThis* s, RefPackage* r, int16_t v) {
  return ot_assign_ref_any(s, r, node_integer(v));
}
inline int32_t ot_assign_ref_long(ObThis* s, RefPackage* r, int32_t v) { return ot_assign_ref_any(s, r, node_long(v)); }
inline int32_t ot_assign_ref_ulong(ObThis* s, RefPackage* r, uint32_t v) {
  return ot_assign_ref_any(s, r, node_ulong(v));
}
inline int32_t ot_assign_ref_double(ObThis* s, RefPackage* r, double v) {
  return ot_assign_ref_any(s, r, node_double(v));
}
inline int32_t ot_assign_ref_bool(ObThis* s, RefPackage* r, bool v) { return ot_assign_ref_any(s, r, node_boolean(v)); }
inline int32_t ot_assign_ref_char(ObThis* s, RefPackage* r, char16_t v) {
  return ot_assign_ref_any(s, r, node_character(v));
}
int32_t ot_assign_ref_dec(ObThis*, RefPackage*, const Decimal&);
int32_t ot_assign_ref_string(ObThis*, RefPackage*, std::u16string_view);
int32_t ot_assign_ref_blob(ObThis*, RefPackage*, std::span<const uint8_t>);
int32_t ot_assign_ref_date(ObThis*, RefPackage*, const DateTime&, uint16_t type = type_date);
int32_t ot_assign_ref_obinst(ObThis*, RefPackage*, OB_OBJECT_BASE*);
int32_t ot_assign_ref_array(ObThis*, RefPackage*, ScriptArray*);
int32_t assign_null_to(ObThis*, RefPackage*);

// A field as an argument passed by reference; storing into it reaches a live control. To be freed with
// free_ref_package.
OBDATA ob_instance_fldupdate_refpkt(ObThis*, OB_OBJECT_BASE*, uint32_t field);

// These do what the statements CREATE and CREATE USING do: they make an object and store it in the package's place.
// Null after an error.
OB_OBJECT_BASE* ot_create_obinst_at_lval(ObThis*, RefPackage*);
OB_OBJECT_BASE* ot_create_obinst_with_name(ObThis*, RefPackage*, std::u16string_view class_name);

// ---- places.cpp. Fields of objects by index. A field that doesn't exist reads as 0.

OBDATA ob_get_field(OB_OBJECT_BASE*, uint32_t field);  // borrowed
int32_t ob_set_field(OB_OBJECT_BASE*, uint32_t field, const OBDATA& value);
OBDATA* ot_get_field_lv(ObThis*, OB_OBJECT_BASE*, uint32_t field);                      // null after error 2
OBDATA* ot_get_field_item_lv(ObThis*, OB_OBJECT_BASE*, uint32_t field, uint32_t item);  // items from 0
inline int16_t ob_get_int_field(OB_OBJECT_BASE* o, uint32_t field) { return int16_t(ob_get_field(o, field).u); }
inline uint16_t ob_get_uint_field(OB_OBJECT_BASE* o, uint32_t field) { return uint16_t(ob_get_field(o, field).u); }
inline int32_t ob_get_long_field(OB_OBJECT_BASE* o, uint32_t field) { return int32_t(ob_get_field(o, field).u); }
inline uint32_t ob_get_ulong_field(OB_OBJECT_BASE* o, uint32_t field) { return uint32_t(ob_get_field(o, field).u); }
// The text lives until the field is set again.
std::u16string_view string_field(OB_OBJECT_BASE*, uint32_t field);
OB_OBJECT_BASE* ob_get_inst_field(OB_OBJECT_BASE*, uint32_t field);
ScriptArray* ob_get_array_field(OB_OBJECT_BASE*, uint32_t field);
inline int32_t ob_set_int_field(OB_OBJECT_BASE* o, uint32_t f, int16_t v) {
  return ob_set_field(o, f, node_integer(v));
}
inline int32_t ob_set_uint_field(OB_OBJECT_BASE* o, uint32_t f, uint16_t v) { return ob_set_field(o, f, node_uint(v)); }
inline int32_t ob_set_long_field(OB_OBJECT_BASE* o, uint32_t f, int32_t v) { return ob_set_field(o, f, node_long(v)); }
inline int32_t ob_set_ulong_field(OB_OBJECT_BASE* o, uint32_t f, uint32_t v) {
  return ob_set_field(o, f, node_ulong(v));
}
int32_t set_string_field(OB_OBJECT_BASE*, uint32_t field, std::u16string_view text);
int32_t ob_set_array_field(OB_OBJECT_BASE*, uint32_t field, ScriptArray*);
int32_t ob_set_obinst_field(OB_OBJECT_BASE*, uint32_t field, OB_OBJECT_BASE* value);
inline OB_OBJECT_BASE* ob_get_parent_obinst(OB_OBJECT_BASE* o) { return o ? o->getParent() : nullptr; }

// ---- arrays.cpp

ScriptArray* ot_array_create_bounded(ObThis*, OB_CLASS_HNDL item, uint16_t item_flags, std::span<const ArrayBound>);
ScriptArray* ot_array_create_unbounded(ObThis*, OB_CLASS_HNDL item, uint16_t item_flags, uint32_t count = 0);
OBDATA ob_init_array(ObThis*, const ArrayBounds&, OB_CLASS_HNDL item);  // a declared array's first value
void ob_array_free(ObThis*, ScriptArray*);
ScriptArray* ot_copy_array(ObThis*, const ScriptArray&);
// A view of the array's items without its bounds, for a script to look at. The items still belong to the array, which
// must outlast the view and stay as it is. Whoever keeps a view gets a copy.
ScriptArray* lent_items(ObThis*, ScriptArray&);
inline bool is_view(const OBDATA& n) { return n.is_array() && !n.is_reference() && n.array && !n.array->owns_items; }

// Makes an unbounded array at least this long; false after an error (bounded, or too long).
bool grow_array(ObThis*, ScriptArray&, uint64_t count);
// Item `i`, counted from 0, to store something there. An unbounded array grows for it. Null after an error.
inline OBDATA* ot_array_index(ObThis* s, ScriptArray& a, uint32_t i) {
  if (i >= a.count && !grow_array(s, a, uint64_t(i) + 1)) [[unlikely]]
    return nullptr;
  return a.at(i);
}
void ot_reset_array(ObThis*, OBDATA& node, uint32_t count);  // a new unbounded array with items of the old type
// The number of the item at these subscripts, counted from 0; the first subscript varies fastest. -1 if a subscript is
// out of bounds.
int64_t ob_array_get_index_from_subs(const ScriptArray&, std::span<const int32_t> subscripts);
std::vector<ArrayBound> ob_get_array_info(const ScriptArray&);  // an unbounded array has one, from 1 to its last item
std::u16string ob_format_array_bounds(const ArrayBounds&);      // "[10]", "[0 TO 9]", "[]"

OBDATA ot_create_chararray_from_string(ObThis*, std::u16string_view text);
OBDATA ot_create_bounded_chararray_from_string(ObThis*, std::u16string_view text, ArrayBound bound);
std::u16string ot_get_string_from_chararray(const ScriptArray&);  // up to the first character 0

// Makes an array with other bounds and another item type, for a variable that is declared with these. Without bounds,
// the new array is unbounded. The source (an array, or a string for an array of characters) is taken over. Null after
// an error.
ScriptArray* array_converted_to(ObThis*, OBDATA source, OB_CLASS_HNDL item, std::span<const ArrayBound> bounds);
// A new structure whose fields take the items in order. Null after an error.
OB_OBJECT_BASE* ot_convert_array_to_object(ObThis*, const ScriptArray&, OB_CLASS_HNDL type);

// ---- compare.cpp. `null` is set as soon as a null takes part.

// Compares two values of one simple type, neither of them null. The answer is negative, 0 or positive. Times are
// compared in whole seconds.
int compare_values(const OBDATA& a, const OBDATA& b);
bool ot_is_value_eq(ObThis*, const OBDATA& a, const OBDATA& b, bool& null);
bool ot_is_array_eq(ObThis*, const ScriptArray* a, const ScriptArray* b, bool& null);
bool ot_is_struct_eq(ObThis*, OB_OBJECT_BASE* a, OB_OBJECT_BASE* b, bool& null);

// ---- operators.cpp. Operators on type any. They free their operands, and `result` may be the slot of an operand.
// After an error that leaves no result, `result` holds a null of type any.

int32_t ot_add_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_sub_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_mul_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_div_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_mod_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_pow_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_min_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_max_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_eq_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_ne_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_gt_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_lt_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_ge_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_le_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_and_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_or_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a, OBDATA b);
int32_t ot_not_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a);
int32_t ot_neg_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a);
int32_t ot_abs_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a);
int32_t ot_ceiling_any(ObThis*, OT_EXPR_STACK_SLOT& result, OBDATA a);
int32_t ot_incr_any(ObThis*, OBDATA& place);
int32_t ot_decr_any(ObThis*, OBDATA& place);

// Turns the value of a variable of type any into the expected type. After an error (29, 63, 19 or 91; 48, 49 or 61 for
// an array that should become a structure) the value stays as it was. Defined in convert.cpp.
int32_t convert_to_any(ObThis*, OT_EXPR_STACK_SLOT& value, OB_CLASS_HNDL type);

// ---- natives.cpp

void ot_randomize(ObThis*, uint32_t seed);
int32_t ot_rand(ObThis*, int32_t n);  // 1 to n, at most 32768; 0 when n is below 1

// Natives
int32_t ot_GarbageCollect(ObThis*, uint32_t);
int32_t ot_GarbageCollectGetTimeLimit(ObThis*, uint32_t);
int32_t ot_GarbageCollectSetTimeLimit(ObThis*, uint32_t);
int32_t ot_cause_gpf(ObThis*, uint32_t);  // raises the error for a built-in function that has crashed
int32_t ot_system_memory(ObThis*, uint32_t);

}  // namespace kx
