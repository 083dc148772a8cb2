// The value node, OBDATA: every value of the script language lies in one, together with its type. This header also has
// the codes of types and flags, the functions that make nodes, and those that read them.
#pragma once
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "platform/date/date.h"
#include "platform/memory/memory.h"
#include "platform/number/number.h"

namespace kx {

struct ObThis;
struct ScriptArray;  // runtime/model/array.h
struct RefPackage;
class OB_OBJECT_BASE;

// A type is a number. From this number on, it is the id of a class or enumeration (see group.h). The simple types have
// the codes below.
constexpr uint16_t first_class_type = 0x4000;
// clang-format off
enum TypeCode : uint16_t {
  type_void = 0, type_integer = 1, type_long = 2, type_real = 3, type_double = 4, type_decimal = 5, type_string = 6,
  type_boolean = 7, type_any = 8, type_uint = 9, type_ulong = 10, type_blob = 11, type_date = 12, type_time = 13,
  type_datetime = 14, type_cursor = 15, type_dbproc = 16, type_basictype = 17, type_character = 18,
  type_objhandle = 19, type_longlong = 20, type_code_count = 21
};
// clang-format on

// The bits of OBDATA::flags. Some bits mean different things for different types.
constexpr uint16_t flag_null = 0x0001;
constexpr uint16_t flag_enumerated = 0x0002;       // of a class type: an enumerated value
constexpr uint16_t flag_autoinstantiate = 0x0004;  // of a class type: the node makes and owns its object
constexpr uint16_t places_mask = 0x003E;  // decimal: digits after the point, or any_places; blob: 1 = fixed length
constexpr uint16_t places_shift = 1;
constexpr int any_places = 31;               // the decimal's number of places isn't fixed
constexpr uint16_t mode_mask = 0x00C0;       // how an argument is passed; 0: by value, and for all that is no argument
constexpr uint16_t mode_reference = 0x0080;  // by reference: the node points to a RefPackage
constexpr uint16_t mode_readonly = 0x00C0;   // read-only: the value still belongs to the caller
constexpr uint16_t flag_in_use = 0x0100;     // an entry of a table of names isn't deleted; computed values have it, too
constexpr uint16_t style_mask = 0x1C00;      // a StorageStyle
constexpr uint16_t style_shift = 10;
constexpr uint16_t flag_array = 0x2000;
constexpr uint16_t flag_any = 0x8000;  // the node is a place that was declared `any`, whatever value it holds now

// Where the value of a node is. It is the node's value word itself (style_word, style_real, style_long), or the word
// points to the value (style_heap). In a library, the word can also be an offset in a pool of constants
// (style_constant). A table of names also has entries without a value (style_none, style_none5). The styles come from
// stored libraries: in memory, a double or longlong is the value word itself, although its style is style_heap.
// clang-format off
enum StorageStyle : uint16_t {
  style_none = 0, style_word = 1, style_real = 2, style_heap = 3, style_constant = 4, style_none5 = 5,
  style_obsolete = 6, style_long = 7
};
// clang-format on

// Who frees what a node points to (OBDATA::mark).
enum Mark : uint16_t {
  mark_owned = 0,  // the node owns it: whoever empties the node frees it
  mark_place = 1,  // the node has no value, but the address of a place (OBDATA::place), into which one is to be stored
  // The node has borrowed it: somebody else owns the value, such as a variable, a constant or another node, and frees
  // it. Whoever stores a borrowed value stores a copy. Only a place that ends before the owner may hold the value
  // itself. So the first values of variables and fields cost nothing: they are borrowed from constants.
  mark_borrowed = 2
};

constexpr uint16_t no_group = 0xFFFF;

// A value, or a place that holds one. Most numbers lie in the first word of the node. For all other values, this word
// points to an object, to an array, or to a payload: the memory of a text, blob, decimal or date.
//
// A string is NUL-terminated UTF-16 and a blob is {u32 length, bytes, one zero byte}. Both lie in payload blocks
// (platform/memory/memory.h), which know their exact size, so that asking for the length costs nothing. Copies of a
// string or blob share its block, so nobody changes the block once it is a value. Decimals and dates are copied.
//
// A null pointer isn't yet a null: that needs flag_null. Without the flag, it is the empty string, the empty blob, the
// decimal 0 or 1900-01-01 00:00:00. The value of a cursor or dbproc is the offset of its declaration in the constants
// of `group`.
struct OBDATA {
  union {
    int64_t i = 0;
    uint64_t u;
    double d;
    void* p;
    char16_t* text;
    uint8_t* blob;
    Decimal* dec;
    DateTime* date;
    ScriptArray* array;
    OB_OBJECT_BASE* object;
    OBDATA* place;
    RefPackage* ref;
  };
  uint16_t flags = 0;
  uint16_t type = 0;
  uint16_t group = no_group;  // has the class of a `type` from 0x8000 on; classes with lower ids are built in
  uint16_t mark = mark_owned;

  bool is_null() const { return flags & flag_null; }
  bool is_array() const { return flags & flag_array; }
  bool is_reference() const { return (flags & mode_mask) == mode_reference; }
  bool is_class() const { return type >= first_class_type; }
  bool is_enumerated() const { return is_class() && (flags & flag_enumerated); }
  // An object variable, empty or not.
  bool is_object() const { return is_class() && !(flags & (flag_enumerated | flag_array)) && !is_reference(); }
  StorageStyle style() const { return StorageStyle((flags & style_mask) >> style_shift); }
  int places() const { return (flags & places_mask) >> places_shift; }
  float real() const { return std::bit_cast<float>(uint32_t(u)); }
};
static_assert(sizeof(OBDATA) == 16 && offsetof(OBDATA, flags) == 8);

// A slot of the value stack: a local variable or a temporary. After its node is room for a decimal, which needs no
// other memory then: the node points to this room, and is marked as borrowed. So a slot with a decimal isn't copied as
// a plain node, since the copy would point into the old slot, but with set().
struct OT_EXPR_STACK_SLOT {
  OBDATA node;
  Decimal payload;

  inline void set(const OBDATA& value);
  inline void set_decimal(const Decimal& value);
};
static_assert(sizeof(OT_EXPR_STACK_SLOT) == 32);

// The flags of computed values, by storage style. They have flag_in_use, as entries of tables of names do.
constexpr uint16_t flags_word = flag_in_use | style_word << style_shift;
constexpr uint16_t flags_real = flag_in_use | style_real << style_shift;
constexpr uint16_t flags_heap = flag_in_use | style_heap << style_shift;
constexpr uint16_t flags_long = flag_in_use | style_long << style_shift;
constexpr uint16_t flags_array = flags_heap | flag_array;
constexpr uint16_t flags_enumerated = flags_word | flag_enumerated;
static_assert(flags_word == 0x0500 && flags_long == 0x1D00);  // stored libraries have them, too

constexpr uint16_t flags_of_type(uint16_t type) {
  switch (type) {
    case type_integer:
    case type_boolean:
    case type_uint:
    case type_character: return flags_word;
    case type_long:
    case type_ulong:
    case type_objhandle:
    case type_any: return flags_long;
    case type_real: return flags_real;
    default: return flags_heap;
  }
}

// Nodes are made only by make_node() and the functions that follow. A number of less than 64 bits is stored with zeros
// above it, also if it is negative. So equal numbers have equal words.
constexpr OBDATA make_node(uint64_t word, uint16_t flags, uint16_t type, uint16_t group = no_group,
                           uint16_t mark = mark_owned) {
  OBDATA n;
  n.u = word;
  n.flags = flags;
  n.type = type;
  n.group = group;
  n.mark = mark;
  return n;
}
constexpr OBDATA node_integer(int16_t v) { return make_node(uint16_t(v), flags_word, type_integer); }
constexpr OBDATA node_uint(uint16_t v) { return make_node(v, flags_word, type_uint); }
constexpr OBDATA node_boolean(bool v) { return make_node(v, flags_word, type_boolean); }
constexpr OBDATA node_character(char16_t v) { return make_node(v, flags_word, type_character); }
constexpr OBDATA node_long(int32_t v) { return make_node(uint32_t(v), flags_long, type_long); }
constexpr OBDATA node_ulong(uint32_t v) { return make_node(v, flags_long, type_ulong); }
constexpr OBDATA node_objhandle(uint32_t v) { return make_node(v, flags_long, type_objhandle); }
constexpr OBDATA node_longlong(int64_t v) { return make_node(uint64_t(v), flags_heap, type_longlong); }
constexpr OBDATA node_real(float v) { return make_node(std::bit_cast<uint32_t>(v), flags_real, type_real); }
constexpr OBDATA node_double(double v) { return make_node(std::bit_cast<uint64_t>(v), flags_heap, type_double); }
constexpr OBDATA node_null(uint16_t type, uint16_t group = no_group) {
  return make_node(0, flags_of_type(type) | flag_null, type, group);
}
constexpr OBDATA node_enumerated(uint16_t value, uint16_t type, uint16_t group) {
  return make_node(value, flags_enumerated, type, group);
}

// The empty string or blob, 0, or 1900-01-01 00:00:00.
constexpr OBDATA node_empty(uint16_t type) { return make_node(0, flags_of_type(type), type); }

// The node owns the payload, or the array with its items, unless `mark` says otherwise. A null pointer makes a null.
inline OBDATA node_pointer(void* payload, uint16_t type, uint16_t mark = mark_owned) {
  return make_node(reinterpret_cast<uintptr_t>(payload), payload ? flags_heap : flags_heap | flag_null, type, no_group,
                   mark);
}
inline OBDATA node_string(char16_t* text, uint16_t mark = mark_owned) { return node_pointer(text, type_string, mark); }
inline OBDATA node_blob(uint8_t* blob, uint16_t mark = mark_owned) { return node_pointer(blob, type_blob, mark); }
inline OBDATA node_decimal(Decimal* dec, uint16_t mark = mark_owned) { return node_pointer(dec, type_decimal, mark); }
inline OBDATA node_date(DateTime* date, uint16_t type, uint16_t mark = mark_owned) {
  return node_pointer(date, type, mark);
}
inline OBDATA node_array(ScriptArray* array, uint16_t item_type, uint16_t group = no_group) {
  return make_node(reinterpret_cast<uintptr_t>(array), array ? flags_array : flags_array | flag_null, item_type, group);
}
// A value that refers to an object. It doesn't keep the object alive: only a place does, once the value is stored
// there.
inline OBDATA node_object(OB_OBJECT_BASE* object, uint16_t type, uint16_t group) {
  return make_node(reinterpret_cast<uintptr_t>(object), object ? flags_heap : flags_heap | flag_null, type, group);
}
inline OBDATA node_reference(RefPackage* ref, uint16_t flags, uint16_t type, uint16_t group) {
  return make_node(reinterpret_cast<uintptr_t>(ref), uint16_t((flags & ~mode_mask) | mode_reference), type, group);
}

// The same value, borrowed: for somebody who only looks at it.
inline OBDATA node_borrowed(OBDATA value) {
  value.mark = mark_borrowed;
  return value;
}

inline Decimal decimal_of(const OBDATA& n) {
  return n.dec ? *n.dec : Decimal::make(false, n.places() == any_places ? 0 : n.places(), 0);
}
inline void OT_EXPR_STACK_SLOT::set_decimal(const Decimal& value) {
  payload = value;
  node = node_decimal(&payload, mark_borrowed);
}
inline void OT_EXPR_STACK_SLOT::set(const OBDATA& value) {
  if (value.type != type_decimal || value.is_array() || value.is_reference()) [[likely]] {
    node = value;
    return;
  }
  payload = decimal_of(value);
  node = value;
  node.dec = &payload;
  node.mark = mark_borrowed;
}

// ---- Questions about types

// What can be done with values of a type. 1: numbers, with which one can compute. 2: values that are only equal or not.
// 3: texts, dates and times, which have an order. 0: all other types, such as any.
constexpr int ot_type_attr(uint16_t type) {
  if (type >= first_class_type) return type < 0xC000 ? 2 : 0;  // from 0xC000 on it is no class
  // Two bits for each type code, which are quicker to reach in one word than in a table. 1: integer to decimal, uint,
  // ulong, longlong. 2: boolean, blob, cursor, dbproc, objhandle. 3: string, date, time, datetime, character.
  constexpr uint64_t attributes = 0x1B2'BF94'B554;
  return type < type_code_count ? int(attributes >> (type * 2) & 3) : 0;
}
constexpr bool is_numeric(uint16_t type) { return ot_type_attr(type) == 1; }

// Whether values of the type lie outside the node, in a payload of their own.
constexpr bool held_by_pointer(uint16_t type) {
  constexpr uint32_t types = 1u << type_decimal | 1u << type_string | 1u << type_blob | 1u << type_date |
                             1u << type_time | 1u << type_datetime;
  return type < type_code_count && types >> type & 1;
}
// Whether the value word is an address of something that the node may own or hold.
constexpr bool ot_type_loc(const OBDATA& n) {
  if (n.flags & flag_array) return true;
  if (n.type < first_class_type) return held_by_pointer(n.type);
  return n.type < 0xC000 && !(n.flags & flag_enumerated);
}

// ---- Reading what a node points to; null and missing values are empty

inline size_t text_length(const char16_t* payload) { return pool_block_size(payload) / sizeof(char16_t) - 1; }
inline std::u16string_view text_of(const OBDATA& n) {
  return n.text ? std::u16string_view(n.text, text_length(n.text)) : std::u16string_view();
}
inline std::span<const uint8_t> bytes_of(const OBDATA& n) {
  if (!n.blob) return {};
  return {n.blob + sizeof(uint32_t), *reinterpret_cast<const uint32_t*>(n.blob)};
}
inline DateTime date_of(const OBDATA& n) { return n.date ? *n.date : DateTime{}; }

// An argument that was passed by reference, a "package" for short. It says where the caller's place is.
struct RefPackage {
  enum Kind : uint8_t {
    a_node,        // a variable: `target.place`
    a_field,       // number `field` of the object `target.object`
    a_field_item,  // item number `item` of that field, which is an array
    an_item        // item number `item` of the array in the variable `target.place`. It is looked up at each use, since
                   // the array can shrink meanwhile
  };
  static constexpr uint32_t whole_field = 0xFFFFFFFF;
  Kind kind = a_node;
  // Whether the package never leaves the value stack. Then the object of a field doesn't list the package among its
  // holders, but only counts it, like a local variable (see object.h).
  bool in_slot = false;
  uint16_t group = no_group;  // the group, type and flags with which the place is declared
  uint16_t type = 0;
  uint16_t flags = 0;
  OBDATA target;  // for a field, the package is a holder of its object
  uint32_t field = 0;
  uint32_t item = whole_field;  // counted from 0
  // Called when the field has been changed, for a control that shows it; null when nobody wants to know.
  int32_t (*notify)(ObThis*, OB_OBJECT_BASE*, uint32_t field, uint32_t item) = nullptr;
};

}  // namespace kx
