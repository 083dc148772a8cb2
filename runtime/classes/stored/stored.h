// The records of compiled groups as library entries hold them, little-endian and without gaps. runtime/model/group.h
// says what their fields mean: `StoredPrototype` is the stored form of `OB_PROTOTYPE` there, and so on.
#pragma once
#include <cstring>

#include "runtime/model/group.h"

namespace kx {

struct EntryHeader {
  uint32_t version;
  uint16_t object_type;
  uint16_t flags;  // a sum of the flags below
};
constexpr uint16_t entry_is_complete = 1;  // always set; an entry without it is refused
// With this flag, the group's pool of constants is followed by the group's own face (a hash of what it declares), a u16
// count, and the faces of the groups that it was compiled against.
constexpr uint16_t entry_has_faces = 2;
// With this flag, two lists follow, each after its u16 count: the built-in classes and the global functions that the
// group uses.
constexpr uint16_t entry_has_built_in = 4;
// A routine of the group may have overridden a built-in one that is gone. So the group has parted from the built-in
// classes.
constexpr uint16_t entry_is_parted = 8;
// Every addition to the stored form needs a new flag here, or a higher `group_version`. Older machines then say that
// the library was made by a newer machine.
constexpr uint16_t known_entry_flags = entry_is_complete | entry_has_faces | entry_has_built_in | entry_is_parted;
static_assert(sizeof(EntryHeader) == 8);

// A value from stored bytes, which need not be aligned.
template <class T>
T load(const uint8_t* at) {
  T value;
  std::memcpy(&value, at, sizeof value);
  return value;
}

// An OBDATA. Its value is a number or leads to the constants, so 32 bits are enough.
struct StoredNode {
  uint32_t value;
  uint16_t flags;
  uint16_t type;
};
static_assert(sizeof(StoredNode) == 8);

// Whether a node can have that type: a simple one, or a class or enumeration.
constexpr bool simple_or_class(uint16_t type) { return type < type_code_count || type >= first_class_type; }

// For nodes that have a number, an offset or an index. Values in memory must have become constants before
// (constant_node).
inline StoredNode store_node(const OBDATA& node) { return {uint32_t(node.u), node.flags, node.type}; }

// A node whose value word is a plain number: an entry in a directory of types or of routine names. These entries have
// the style `style_none5`, which no value of a script has.
inline OBDATA load_plain_node(const StoredNode& stored) {
  const StorageStyle style = StorageStyle((stored.flags & style_mask) >> style_shift);
  const bool has_16_bits = style == style_word || style == style_none5;
  return make_node(has_16_bits ? stored.value & 0xFFFF : stored.value, stored.flags, stored.type);
}

// A node with a value of the script language. Whatever the flags say, no word from outside is ever taken for an
// address: the word stays only if it is the value itself or leads to a constant. False for a type that doesn't exist.
inline bool load_value_node(const StoredNode& stored, OBDATA& node) {
  if (!simple_or_class(stored.type)) return false;
  node = load_plain_node(stored);
  const StorageStyle style = node.style();
  bool keeps_word;
  switch (node.type) {
    case type_double:
    case type_longlong:
    case type_string:
    case type_decimal:
    case type_date:
    case type_time:
    case type_datetime:
    case type_cursor:
    case type_dbproc: keeps_word = style == style_constant; break;
    // style_long: the length that the blob is to get
    case type_blob: keeps_word = style == style_constant || style == style_long; break;
    default: keeps_word = style != style_heap && (!node.is_class() || node.is_enumerated());
  }
  if (node.is_array()) keeps_word = style == style_constant;
  if (!keeps_word || node.is_reference()) node.u = 0;
  return true;
}

// A LookupEntry. `a` has the attributes of a variable or field.
struct StoredEntry {
  uint16_t a;
  uint16_t b;
  uint32_t extra;
  uint32_t name;
  StoredNode node;
};
static_assert(sizeof(StoredEntry) == 20);
constexpr size_t most_entries = 0xFFFF / sizeof(StoredEntry);  // a table has a 16-bit size in bytes

struct StoredEnumValue {
  uint32_t name;
  uint16_t value;
  uint16_t unused;
};
// The reader copies bytes straight into an EnumValue or a GlobalSymbol, so these must have their stored sizes.
static_assert(sizeof(StoredEnumValue) == sizeof(EnumValue) && sizeof(GlobalSymbol) == 12);

// A place in a class's list of routines. The code of the routine is stored after the whole list.
struct StoredCell {
  uint16_t kind;
  uint16_t prototype;
};
constexpr size_t most_routines = 0x7FFF;  // bit 15 of a routine id says: event

struct StoredDescriptor {
  uint16_t flags;
  uint16_t id;
  uint16_t inherited_class;  // of an enumeration: its number of values
  uint16_t container_class;
  uint32_t face;
  uint32_t reserved;
};
static_assert(sizeof(StoredDescriptor) == 16);

// An OB_CLASS_HEADER, with the number of records in each list of the class: `prototypes`, `event_map`, `compiled`,
// `indirect_attributes` and `image`.
struct StoredClassHeader {
  uint16_t ancestor;
  uint16_t enclosing;
  uint16_t prototypes;
  uint16_t functions;
  uint16_t events;
  uint16_t local_events;
  uint16_t current_routine;
  uint16_t last_function;
  uint16_t slots;
  uint16_t function_slots;
  uint16_t event_slots;
  uint16_t event_map;
  uint16_t compiled;
  uint16_t indirect_attributes;
  uint16_t image;
  uint16_t first_user_field;
};
static_assert(sizeof(StoredClassHeader) == 32);

struct StoredPrototype {
  uint32_t name;
  uint32_t signature;
  uint32_t parameters;
  uint32_t alias;
  uint32_t library;
  uint16_t slot;
  uint16_t module;
  uint16_t routine;
  uint16_t system_id;
  uint16_t return_type;
  uint16_t bits;
  uint16_t event_id;
  uint8_t state;
  uint8_t exception_count;
  uint32_t reserved[2];
  uint32_t exceptions;
};
static_assert(sizeof(StoredPrototype) == 48);

// ---- runtime/classes/constants.cpp

// The bytes of a pooled string, blob, decimal or date; none when no such value lies there.
std::span<const uint8_t> pooled_value(const ConstPool&, uint32_t reference, uint16_t type);

// ---- reader.cpp

// In the built-in library, each group has a second entry, called like the group with this suffix. It has the lengths of
// the group's classes in bytes, so that classes that nobody uses are passed over without bringing their pages into
// memory.
constexpr std::u16string_view class_sizes_suffix = u".sizes";
std::vector<uint8_t> stored_class_sizes(std::span<const uint8_t> group);

// ---- runtime/classes/tables.cpp

void ob_build_symtab(SymbolTable&);  // makes the index by which names are found, once all entries are there

}  // namespace kx
