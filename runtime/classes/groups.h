// What a compiled group is made of: constant pools, tables of names, global symbols, routines, class records; and the
// group as a whole, read from and written to the bytes of a library entry, or printed as text.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/model/array.h"
#include "runtime/model/group.h"

namespace kx {

class Library;  // platform/library
enum class SessionMode : uint8_t;

// ---- Constant pools (tables.cpp, constants.cpp). Equal texts are stored once, and so are equal blobs.

// Adds `count` records with `size` bytes in all. Answers their offset, or no_offset when the pool is full.
uint32_t ob_add_const_data(ConstPool&, const void* data, PoolKind kind, uint16_t count, size_t size);
uint32_t add_text(ConstPool&, std::u16string_view text);

// A string, blob, decimal or date of the pool in the form that values point to. Nodes may borrow it: it stays where it
// is as long as the pool lives. Any thread may ask. Null when the offset does not lead to such a value.
void* payload_constant(const ConstPool&, uint32_t reference, uint16_t type);
inline const char16_t* text_constant(const ConstPool& pool, uint32_t reference) {
  return static_cast<const char16_t*>(payload_constant(pool, reference, type_string));
}

// A live value (heap payload, array) as a constant of the pool, as stored nodes need it; nothing when the pool is full.
// `selector` tells whose pool this is, and becomes a part of the offsets: pool_of_group, or 0 for a routine's. Objects
// become empty places; other nodes stay the same.
std::optional<OBDATA> constant_node(ConstPool&, uint32_t selector, const OBDATA& value);

// The first value of a variable of type any: a constant that holds the value with its own type.
std::optional<OBDATA> any_constant(ConstPool&, uint32_t selector, const OBDATA& value);
std::optional<OBDATA> get_any_constant(const ConstPool&, uint32_t reference);
inline bool is_any_constant(const OBDATA& n) {
  return n.type == type_any && n.style() == style_constant && !n.is_array();
}

// An array among the constants. Its items may be constants themselves, with the same selector.
struct ArrayConstant {
  uint16_t item_type = 0;
  uint16_t item_flags = 0;
  bool unbounded = false;
  std::vector<ArrayBound> bounds;
  std::vector<OBDATA> items;
  uint32_t item_length = 0;  // see ArrayBounds
};
std::optional<ArrayConstant> get_array_constant(const ConstPool&, uint32_t reference);

// The source of the `declare` of a cursor or procedure, to whose record the first value of its variable leads.
std::u16string_view get_declaration(const ConstPool&, const OBDATA& first_value);

// The bounds of an array variable or parameter; nothing when the reference leads to no such record.
struct ArrayBounds {
  bool unbounded = true;
  uint16_t item_flags = 0;
  std::vector<ArrayBound> bounds;
  uint32_t item_length = 0;  // of blobs with a declared length
};
std::optional<ArrayBounds> get_array_bounds(const ConstPool&, uint32_t reference);
uint32_t add_array_bounds(ConstPool&, const ArrayBounds&);

// ---- Tables of names (tables.cpp). Entries are known by their index; no_entry stands for none. Names are found
// whatever their letter case, and only while their entries are in use. A table holds 3,276 entries.

uint16_t ob_looksym_declare(SymbolTable&, std::u16string_view name);      // the existing entry, or a new one
uint16_t ob_looksym_dup_declare(SymbolTable&, std::u16string_view name);  // always a new one
uint16_t ob_looksym_reference(const SymbolTable&, std::u16string_view name);
uint16_t ob_looksym_next_reference(const SymbolTable&, std::u16string_view name, uint16_t after);
bool ob_looksym_rename(SymbolTable&, std::u16string_view old_name, std::u16string_view new_name);
void ob_looksym_delete(SymbolTable&, uint16_t index);

uint16_t ob_var_declare(SymbolTable&, std::u16string_view name, uint16_t flags, uint16_t attributes, uint16_t type);
uint16_t ob_array_declare(SymbolTable&, std::u16string_view name, uint16_t flags, uint16_t attributes, uint16_t type,
                          const ArrayBounds& bounds);
void ob_free_symtab_values(ObThis*, std::vector<LookupEntry>&);  // releases what the variables own

// ---- Global symbols (tables.cpp). Adding one answers the index of its record, which may have been there before, or
// no_entry when there is no room. A function is known by its class and by the number of its name in the class's
// `modules`.

uint16_t ob_add_glbsym_class(OB_GROUP_DATA&, std::u16string_view name, GlobalSymbol::Level, uint16_t group, uint16_t id,
                             uint16_t system_ancestor);
uint16_t ob_add_glbsym_var(OB_GROUP_DATA&, std::u16string_view name, GlobalSymbol::Scope, uint16_t type,
                           uint16_t index);
uint16_t ob_add_glbsym_func(OB_GROUP_DATA&, std::u16string_view name, GlobalSymbol::Scope, uint16_t class_id,
                            uint16_t number);
const GlobalSymbol* ob_glbsym_decl_search(const OB_GROUP_DATA&, std::u16string_view name, GlobalSymbol::Kind kind);

// ---- Routines of a class (records.cpp), by their ids

uint16_t ob_add_routine(OB_CLASS_ENTRY&, bool event, uint16_t prototype);  // no_entry when there are 32,767
void ob_reuse_routine(OB_CLASS_ENTRY&, uint16_t id, uint16_t prototype);   // empties it
void ob_del_routine(Routine&);
Routine* ob_fetch_routine(OB_CLASS_ENTRY&, uint16_t id);  // null past the end of the list, as for no_entry

// ---- Prototypes (records.cpp)

std::u16string_view prototype_name(const OB_GROUP_DATA&, const OB_PROTOTYPE&);  // an event's without its "+"
Parameter get_parameter(const OB_GROUP_DATA&, const OB_PROTOTYPE&, int index);  // type_void when the pool is damaged
// To how many places a script rounds its result, or the parameter with this index, if that is a decimal.
int get_return_places(const OB_PROTOTYPE&);
int get_parameter_places(const OB_GROUP_DATA&, const OB_PROTOTYPE&, int index);
std::vector<uint16_t> get_exceptions(const OB_GROUP_DATA&, const OB_PROTOTYPE&);
// Return type, then per parameter its mode, type and bounds: "LSRL[0TO5]".
std::u16string ob_build_proto_signature(ObThis*, const OB_GROUP_DATA&, uint16_t return_type,
                                        std::span<const Parameter>);

// ---- Types (records.cpp). A class has an id in each group that mentions it. Where `group` is passed by reference, the
// caller gives the group that mentions the class, and gets the one that declares it.

OB_CLASS_ENTRY* ob_get_class_entry(ObThis*, OB_GROUP_DATA*& group, uint16_t id);  // null for anything that is no class
bool ob_is_class_indirect(const OB_GROUP_DATA&, uint16_t id);                     // the class lives in another group
// The run-time class of an object class. It is made on first use; in a loaded group it exists before other sessions see
// the group.
OB_RUNTIME_CLASS* ob_get_runtime_class(ObThis*, OB_GROUP_DATA*, uint16_t id);

std::u16string_view type_name(const OB_GROUP_DATA&, const OB_CLASS_ENTRY&);  // as the directory has it

struct TypeName {
  std::u16string_view name;
  uint16_t id;
  OB_TYPE_DESCRIPT::Kind kind;
};
std::vector<TypeName> ob_list_group_classes(const OB_GROUP_DATA&);  // classes and enumerations only

// Adds a record to the table of classes. The caller makes the entry in the directory that leads to it.
OB_CLASS_ENTRY& ob_type_descript_add_slot(OB_TYPEDEF&, OB_TYPE_DESCRIPT::Kind kind);

// Some classes that a group uses lie within classes of other groups. The group has a record of the kind `inherited` for
// each. Finds the class itself for such a record, by its name; false when the class is gone.
bool ob_resolve_inherited_slot(ObThis*, OB_GROUP_DATA&, OB_CLASS_ENTRY&);

// ---- The group as a whole (stored/reader.cpp, stored/writer.cpp)

// clang-format off
enum GroupCode : uint32_t {                       // also the session's last_error after a lookup or load
  group_read = 0, group_not_opened = 1, group_damaged = 2, group_too_old = 5, group_missing = 6, group_not_for_mode = 7,
  group_incomplete = 14, group_too_new = 15
};
// clang-format on

struct GroupResult {
  std::unique_ptr<OB_GROUP_DATA> group;  // null unless the code is group_read
  uint32_t code = group_read;
};

constexpr uint32_t group_version = 0x300EE;  // of the stored form

// Groups that are only partly built can be read in the modes extension_import and compile_planning alone.
// `lasting` bytes are part of the program: their classes are read when they are first asked for.
GroupResult ob_group_read(std::span<const uint8_t> bytes, SessionMode, bool lasting = false);
GroupResult ob_group_glbsym_read(std::span<const uint8_t> bytes);  // name, times, global symbols, pool

struct GroupHeader {
  uint32_t version = 0;
  uint32_t name = 0;
  uint32_t edit_time = 0;
  uint32_t compile_time = 0;
  uint16_t object_type = 0;
  uint16_t entry_flags = 0;
  uint16_t flags = 0;
  uint16_t reserved = 0;
  bool complete() const { return entry_flags & 1; }
};
std::optional<GroupHeader> read_group_header(std::span<const uint8_t> bytes);

// Live values are written as constants; the group itself stays as it is. Throws std::length_error with a text for the
// user when something is too large for its stored form. `linked`: the group's global symbols with what they were
// resolved to, for programs that carry all their groups.
std::vector<uint8_t> ob_group_write(const OB_GROUP_DATA&, const std::vector<GlobalSymbol>* linked = nullptr);

// These read the group from an entry of a library.
GroupResult ob_read_group(const Library&, std::u16string_view entry, SessionMode);
GroupResult ob_read_group_globals(const Library&, std::u16string_view entry);
std::optional<GroupHeader> ob_read_group_header(Library&, std::u16string_view entry);  // reads no more than that

// A built-in class as its record tells, without reading the class. All 0 when there is none.
struct BuiltInClass {
  uint16_t fields = 0;
  uint16_t slots = 0;
  uint32_t face = 0;  // a hash of what the class and its ancestors declare
};
BuiltInClass describe_built_in(const OB_GROUP_DATA& built_in, uint16_t id);

// ---- Text for people (dump/dump.cpp)

enum class DumpLevel { group, classes, code };
// `builtin` names the built-in classes. `pools` adds what lies in the constant pools, byte by byte.
std::string dump_group(const OB_GROUP_DATA&, DumpLevel, const OB_GROUP_DATA* builtin = nullptr, bool pools = false);
// Writes the group into the debug trace. On request, the levels 43 (groups), 44 (classes) and 45 (code) of the trace
// decide how much is written. Loading and writing a group have one level each, 46 and 47, with which groups and classes
// are written: a command line can switch on only one level.
enum DumpOccasion { dump_on_request = 43, dump_when_loaded = 46, dump_when_written = 47 };
void ob_dump_group(ObThis*, const OB_GROUP_DATA&, DumpOccasion);
int32_t ob_extern_dump_group(ObThis*, uint32_t count);  // native: (group name [, level])

}  // namespace kx
