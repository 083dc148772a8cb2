// A group is what a compiled library entry holds, in memory: an object such as a window, with its classes and
// constants. A class has fields, prototypes (the declarations of its functions and events) and routines (their code).
//
// The parts of a group name each other by number: an index in a table, or the offset of a datum in a pool of constants.
//
// Only runtime/classes reads and writes stored forms; nothing else depends on the sizes and the order of members here.
// A group is complete before it is published to other sessions and never written afterwards: whatever a session marks
// or resolves, it keeps in its own GroupSlot.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/memory/memory.h"
#include "runtime/model/value.h"

namespace kx {

// A class by number: group id in the low half, class id in the high half.
using OB_CLASS_HNDL = uint32_t;
constexpr uint16_t no_class = 0xC000;
constexpr OB_CLASS_HNDL class_handle(uint16_t group, uint16_t id) { return group | uint32_t(id) << 16; }
constexpr uint16_t handle_group(OB_CLASS_HNDL h) { return uint16_t(h); }
constexpr uint16_t handle_class(OB_CLASS_HNDL h) { return uint16_t(h >> 16); }

constexpr uint16_t no_entry = 0xFFFF;  // in place of a number in a table or a slot, when there is none

// What the two top bits of a class id say: it is the code of a simple type, a built-in class, a class of the group that
// is named beside it, or none.
enum class ClassKind : uint8_t { simple, system, group, none };
constexpr ClassKind class_kind(uint16_t id) { return ClassKind(id >> 14); }

// Finds texts among many: a table of names has one to find an entry by its name, and a pool of constants to find a text
// that it has already. An "item" is the number by which the owner of the index knows a text, such as the number of an
// entry. The index is a hash table with open addressing that has only hashes and items; the texts stay with the owner,
// who also computes the hashes.
class TextIndex {
 public:
  static constexpr uint32_t none = 0xFFFFFFFF;

  // The lowest item with this hash for which `same` says that its text is the one sought. Several items may have equal
  // texts: with `after`, only items above that one count.
  template <class Same>
  uint32_t find(uint32_t hash, Same&& same, uint32_t after = none) const {
    if (cells_.empty()) return none;
    const size_t mask = cells_.size() - 1;
    for (size_t i = hash & mask; cells_[i].item != none; i = (i + 1) & mask) {
      const Cell& c = cells_[i];
      if (c.hash == hash && (after == none || c.item > after) && same(c.item)) return c.item;
    }
    return none;
  }
  void add(uint32_t hash, uint32_t item);  // items are added in ascending order
  void reserve(size_t items);
  void clear() {
    cells_.clear();
    used_ = 0;
  }
  bool empty() const { return !used_; }

 private:
  struct Cell {
    uint32_t hash = 0;
    uint32_t item = none;
  };
  std::vector<Cell> cells_;
  size_t used_ = 0;
};

// Constants, names and the like lie in pools. A group has one for all its classes, and each routine has its own. A
// datum is found by its offset in the pool. In code and stored values, the highest bit of the offset says which pool is
// meant: if it is set, the group's, else that of the routine. Such an offset with its highest bit is called a
// reference.
constexpr uint32_t pool_of_group = 0x80000000;
constexpr uint32_t no_offset = 0xFFFF;  // stands for no datum, since every datum lies on an even offset

// What lies at an offset of a pool. Besides texts and plain values, this can be
// - a declaration: the parameters of a routine, the bounds of an array, a cursor;
// - a record by which code finds a member or class that may have changed since: pool_field_ref, _call_ref, _class_ref;
// - pool_node: a constant of type any, with the type that it has;
// - pool_indirect: the functions by which an indirect field is read and written.
// clang-format off
enum PoolKind : uint16_t {
  pool_text = 0, pool_u16 = 1, pool_u32 = 2, pool_double = 4, pool_decimal = 5, pool_datetime = 6, pool_parameters = 7,
  pool_bounds = 8, pool_cursor = 9, pool_field_ref = 12, pool_call_ref = 13, pool_node = 15, pool_indirect = 17,
  pool_class_ref = 18, pool_array = 19, pool_cross_group = 21, pool_u16_list = 22, pool_longlong = 23,
  pool_kind_count = 24
};
// clang-format on

// Values can't point into a pool, since payloads need a header in front (see value.h). So the pool makes a copy with a
// header of each text, decimal and so on that is used as a value. The copies live as long as the pool.
class PooledPayloads {
 public:
  PooledPayloads() = default;
  PooledPayloads(const PooledPayloads&) {}  // a copied pool makes its own
  PooledPayloads(PooledPayloads&& other) noexcept : blocks(std::exchange(other.blocks, nullptr)) {}
  PooledPayloads& operator=(PooledPayloads other) noexcept {
    std::swap(blocks, other.blocks);
    return *this;
  }
  ~PooledPayloads();
  struct Blocks;
  Blocks* blocks = nullptr;  // made with the first copy
};

struct ConstPool {
  struct Mapping {  // what lies at an offset; texts and blobs aren't listed
    uint32_t offset;
    uint16_t kind;   // a PoolKind
    uint16_t count;  // how many data of that kind follow each other
  };
  std::vector<uint8_t> data;
  std::span<const uint8_t> fixed;  // bytes of the program file, used in place of `data` until a datum is added
  std::vector<Mapping> mappings;
  TextIndex texts;  // the offset of each text; made when the first text is added
  mutable PooledPayloads payloads;

  static constexpr uint32_t offset(uint32_t reference) { return reference & ~pool_of_group; }
  std::span<const uint8_t> bytes() const { return data.empty() ? fixed : data; }
  std::u16string_view text(uint32_t reference) const;        // empty, with a null data(), when no text lies there
  const uint8_t* at(uint32_t reference, size_t size) const;  // null unless size bytes lie there; may be unaligned
};

// A class, global variable or global function that a group declares for the whole application, or that it uses of
// another group. In the second case, the symbol is a reference. It is resolved when it is known where the declaration
// is.
struct GlobalSymbol {
  enum Kind : uint8_t { variable, type, function };
  enum Scope : uint8_t { reference, declaration };
  // What a class is to the group. `ancestor`: a class of the group descends from it; `used`: it is only mentioned. If a
  // class is both, the lower level counts.
  enum Level : uint8_t { ancestor = 0, used = 2, declared = 3 };
  uint32_t name = 0;          // a text in the pool of the group that has this symbol
  uint16_t group = no_group;  // the group with the declaration
  uint16_t type_id = 0;  // the class that has the function; the variable's type; the built-in class above the class
  uint16_t index = 0;    // the class's id, the variable's number, or the function's entry in `modules` of its class
  uint16_t flags = 0;    // bits 0-2 kind, 3-4 scope, 5-6 resolved, 7-9 level, 10-11 class reference flags

  Kind kind() const { return Kind(flags & 7); }
  Scope scope() const { return Scope(flags >> 3 & 3); }
  bool is_declaration() const { return scope() == declaration; }
  bool is_reference() const { return scope() == reference; }
  bool is_resolved() const { return (flags & 0x60) == 0x20; }
  void unresolve() { flags &= uint16_t(~0x60); }  // the symbol has to be looked up again
  void mark_resolved() { flags = uint16_t((flags & ~0x60) | 0x20); }
  Level level() const { return Level(flags >> 7 & 7); }  // of a class
  void set_level(Level level) { flags = uint16_t((flags & ~(7 << 7)) | level << 7); }
  bool refers_to_ancestor() const { return kind() == type && is_reference() && level() == ancestor; }
};

// An entry of a SymbolTable: the name of a type, field, variable or routine, and what belongs to the name.
struct LookupEntry {
  uint16_t attributes = 0;  // of a field or variable, such as field_constant (runtime/classes/declare.h)
  // Only used in the copies that a session has of a group's variables: whether the objects with which the variable
  // begins were made, or are being made.
  uint16_t begun = 0;
  // An offset in the table's pool: of the bounds, if this is an array; of the signature, if it is another group's
  // routine.
  uint32_t extra = 0xFFFF;
  uint32_t name = 0;  // an offset in the table's pool
  OBDATA node;        // the first value of a variable or field; else the number of the type or routine with this name
  bool in_use() const { return node.flags & flag_in_use; }
  int reference_kind() const { return (node.flags & mode_mask) >> 6; }
  bool is_outside_routine() const { return (node.flags & 0x3E) == 2; }  // in `modules`: the routine is of another group
};

// A table of names. An entry is known by its number, which stays the same: a deleted entry only goes out of use.
// Several entries may have the same name. The functions that declare and find names are in runtime/classes/groups.h.
struct SymbolTable {
  uint16_t increment = 16, pool_increment = 50, buckets = 8;  // stored, without meaning here
  ConstPool names;
  std::vector<LookupEntry> entries;
  TextIndex index;  // of all entries that are in use, by their names in any letter case

  std::u16string_view name(uint16_t i) const { return names.text(entries[i].name); }
};

// The code of a routine as the compiler has made it.
struct OB_PCODE_BLK {
  struct Line {
    uint16_t line;  // of the source
    uint16_t pc;    // where its code begins, in bytes
  };
  uint16_t depth = 0;  // how many values are on the stack at most; not relied on, since the decoder works it out itself
  std::vector<uint16_t> code;
  std::vector<Line> lines;  // sorted by pc
};

struct DecodedRoutine;  // runtime/engine

// The form in which the interpreter runs a routine. It is made when the routine is first called; a copied routine makes
// its own.
class DecodedHolder {
 public:
  DecodedHolder() = default;
  DecodedHolder(const DecodedHolder&) {}
  DecodedHolder& operator=(const DecodedHolder&) {
    clear();
    return *this;
  }
  ~DecodedHolder() { clear(); }
  void clear();  // to be called before the routine's code, variables or constants change
  std::atomic<DecodedRoutine*> routine{nullptr};
};

// What a function or event does: a script of this group.
struct Routine {
  enum Kind : uint16_t { free_place, script };  // a deleted script leaves its place, so that the others keep theirs
  uint16_t kind = free_place;
  bool is_script() const { return kind == script; }
  uint16_t prototype = 0;  // the number of its declaration in the class's `prototypes`
  OB_PCODE_BLK code;
  SymbolTable locals;  // parameters first
  ConstPool constants;
  std::string source;  // for the development environment
  mutable DecodedHolder decoded;
};

// A parameter as a pool has it.
struct Parameter {
  enum Mode : uint8_t { by_value, by_reference, open_list, readonly };
  uint32_t name = no_offset;
  uint32_t bounds = no_offset;
  uint16_t type = 0;
  uint8_t bits = 0;  // bit 0 array, bits 1-2 mode
  bool is_array() const { return bits & 1; }
  Mode mode() const { return Mode(bits >> 1 & 3); }
};

// The id of a routine is its number in the class's `routines`, with one more bit if it is an event.
constexpr uint16_t routine_of_event = 0x8000;
constexpr uint16_t routine_index(uint16_t id) { return id & ~routine_of_event; }

// The declaration of a function or event.
struct OB_PROTOTYPE {
  enum Kind : uint8_t { script, script1, external, system_function, procedure, native, extension };
  uint32_t name = 0;                // this and the other offsets lead to pools of the group's OB_TYPEDEF
  uint32_t signature = no_offset;   // a text with a letter for each type
  uint32_t parameters = no_offset;  // the only offset in the pool `arguments`; the others are in `names`
  uint32_t alias = no_offset;       // of a native or external function: the name that it has in its library
  uint32_t library = no_offset;
  uint16_t slot = no_entry;     // in the vtable
  uint16_t module = no_entry;   // its entry in the class's `modules`
  uint16_t routine = no_entry;  // the id of its script; see routine_index()
  uint16_t system_id = 0;       // of a system_function
  uint16_t return_type = 0;
  uint16_t bits = 0;      // parameter count, event, kind, access, mark
  uint16_t event_id = 0;  // of a system event, which windows or the runtime cause
  uint8_t state = 0;      // bit 0 obsolete, 1 local, 3 external
  uint8_t exception_count = 0;
  uint32_t exceptions = no_offset;

  int parameter_count() const { return bits & 0xFF; }
  bool is_event() const { return bits & 0x100; }
  Kind kind() const { return Kind(bits >> 9 & 7); }
  bool is_script() const { return kind() <= script1; }  // both kinds of scripts come first
  int access() const { return bits >> 12 & 3; }
};

// What a record in the group's list of classes is: most are classes and enumerations. One of kind `inherited` only
// stands for a class of another group, which lies within an ancestor of a class of this group.
struct OB_TYPE_DESCRIPT {
  enum Kind : uint8_t { a_class, an_enum, init_source, indirect, var_block, inherited };
  uint16_t flags = 0;  // bit 0 in use, 1-3 kind, 7 has source, 8 autoinstantiate
  uint16_t id = no_class;
  uint16_t inherited_class = 0;  // kind `inherited`: the id of the class in its own group
  uint16_t container_class = 0;  // kind `inherited`: the id of the class around it in this group
  uint32_t face = 0;             // of a built-in class: a hash of what it and its ancestors declare
  bool in_use() const { return flags & 1; }
  Kind kind() const { return Kind(flags >> 1 & 7); }
  bool is_class() const { return in_use() && kind() == a_class; }
  bool autoinstantiate() const { return flags & 0x100; }
};

// The stored header of a class. Counts that aren't here are the sizes of the vectors in OB_CLASS_ENTRY.
struct OB_CLASS_HEADER {
  uint16_t ancestor = no_class;
  uint16_t enclosing = no_class;                            // the class within which this one is declared
  uint16_t functions = 0, events = 0, local_events = 0;     // prototypes of each sort
  uint16_t current_routine = 0;                             // the slot of the script that was edited last, for tools
  uint16_t last_function = no_entry;                        // the last prototype, if that is a function; for tools
  uint16_t slots = 0, function_slots = 0, event_slots = 0;  // of the vtable, inherited ones included
  uint16_t first_user_field = 0;                            // the first one that no built-in class declares
};

// Each function and event of a class has a slot, and what overrides it has the same slot in the descendant. The vtable
// of a class says which routine runs for a slot. Unused: all no_entry.
struct VtableSlot {
  uint16_t routine = no_entry;
  uint16_t prototype = no_entry;
  uint16_t group = no_entry;
  uint16_t type = no_entry;
};
struct EventMapEntry {  // which slot a system event has
  uint16_t event_id;
  uint16_t slot;
};
struct CompiledSlot {
  uint16_t slot;
  uint16_t prototype;
  uint16_t type;
};
struct IndirectAttribute {  // a function by which an indirect field is read or written
  uint32_t name;
  uint32_t reserved;
  uint16_t arguments;  // how many
  uint16_t kind;       // a FieldFunction::Kind (runtime/classes/declare.h)
  uint32_t unused;
};
struct EnumValue {
  uint32_t name;
  uint16_t value;
};

class OB_RUNTIME_CLASS;  // runtime/model/object.h

struct OB_CLASS_ENTRY {
  OB_CLASS_ENTRY();
  ~OB_CLASS_ENTRY();
  OB_TYPE_DESCRIPT descriptor;
  OB_CLASS_HEADER header;  // classes only
  SymbolTable fields;
  std::vector<OB_PROTOTYPE> prototypes;
  SymbolTable modules;  // routine names; an entry's value is its prototype
  std::vector<Routine> routines;
  std::vector<VtableSlot> vtable;
  std::vector<EventMapEntry> event_map;  // ascending event id
  std::vector<CompiledSlot> compiled;    // stored; the vtable is rebuilt from it
  std::vector<IndirectAttribute> indirect_attributes;
  std::vector<OBDATA> image;                  // first value of every field, inherited ones first
  std::vector<EnumValue> values;              // enumerations only, sorted by name
  std::unique_ptr<OB_RUNTIME_CLASS> runtime;  // the class as calls see it
  // A class that was read on demand gets its vtable, first values and runtime class from ob_get_class_entry.
  enum State : uint8_t { as_stored, in_work, complete };
  std::atomic<State> state{complete};
};

struct StoredClass;  // runtime/classes/stored/reader.cpp

// A slot of the class table. The built-in classes are read one by one, when they are first asked for.
class ClassSlot {
 public:
  explicit ClassSlot(std::unique_ptr<OB_CLASS_ENTRY> entry) : entry_(entry.release()) {}
  explicit ClassSlot(const StoredClass& stored) : stored_(&stored) {}
  ClassSlot(ClassSlot&& other) noexcept : entry_(other.entry_.exchange(nullptr)), stored_(other.stored_) {}
  ~ClassSlot() { delete entry_.load(); }

  void reset(std::unique_ptr<OB_CLASS_ENTRY> entry) { delete entry_.exchange(entry.release()); }
  OB_CLASS_ENTRY* get() const {
    OB_CLASS_ENTRY* entry = entry_.load(std::memory_order_acquire);
    return entry ? entry : read();
  }
  OB_CLASS_ENTRY* operator->() const { return get(); }
  OB_CLASS_ENTRY& operator*() const { return *get(); }

 private:
  OB_CLASS_ENTRY* read() const;
  mutable std::atomic<OB_CLASS_ENTRY*> entry_{nullptr};
  const StoredClass* stored_ = nullptr;
};

// All classes and enumerations of a group.
struct OB_TYPEDEF {
  SymbolTable types;  // the names of all classes and enumerations; the low 14 bits of a class id are the entry's number
  SymbolTable enum_values;
  ConstPool names;               // of prototypes, and other texts in their declarations
  ConstPool arguments;           // the parameters of prototypes
  std::shared_ptr<void> stored;  // what the slots are read from; null in a group that was read as a whole
  std::vector<ClassSlot> classes;
};

struct PropertyTable;  // runtime/classes/properties.h

// By the face of a group one sees whether the group still declares the same as before. `hash` is a hash of what it
// declares, and `key` is a hash of its name; see runtime/classes/faces.h.
struct Face {
  uint64_t key = 0;
  uint64_t hash = 0;
  explicit operator bool() const { return hash; }
};

// What a group uses of the built-in classes, as they were when it was compiled; see runtime/engine/outgrown.h.
struct BuiltInUse {
  struct Class {
    uint16_t id = 0;                 // a class as the group names it
    uint16_t system_class = 0;       // the built-in class from which it descends, or which it is
    uint16_t fields = 0, slots = 0;  // how many the built-in class has
    uint32_t face = 0;               // as in OB_TYPE_DESCRIPT
  };
  struct Function {                    // a global function
    uint32_t name = 0, signature = 0;  // texts in the group's pool
    uint16_t slot = 0;
    uint16_t unused = 0;
  };
  std::vector<Class> classes;  // by ascending id
  std::vector<Function> functions;
};

struct OB_GROUP_DATA {
  SubPool values{/*id=*/0, "group",
                 /*locked=*/true};  // the payloads of the values below, so it is destroyed after them
  uint32_t name = 0;                // a text in `constants`
  uint32_t edit_time = 0;
  uint32_t compile_time = 0;
  uint16_t flags = 0;
  uint16_t reserved = 0;
  uint16_t id = no_group;
  uint32_t version = 0x300EE;  // of the stored form
  uint16_t object_type = 0;    // the built-in class from which the group's object descends
  bool modified = false;
  std::u16string entry_name;  // with extension
  SymbolTable shared;         // the group's variables with their first values, which each session copies
  ConstPool constants;
  OB_TYPEDEF types;
  std::vector<GlobalSymbol> globals;
  Face face;                      // empty unless the group is just as the compiler has made it
  std::vector<Face> known_faces;  // of the groups against which it was compiled, by ascending key
  BuiltInUse built_in;
  bool outgrown = false;  // compiled with other built-in classes; its numbers were brought up to date
  bool parted = false;    // a class has a routine for which the built-in classes have no slot any more
  std::shared_ptr<PropertyTable> properties;              // null until somebody asks
  std::vector<std::shared_ptr<OB_GROUP_DATA>> ancestors;  // the groups with the classes from which its own descend

  std::u16string_view group_name() const { return constants.text(name); }
  enum Kind : uint8_t { partially_built = 1, complete = 2 };  // in part: something that the group mentions was missing
  int kind() const { return flags >> 2 & 7; }
  void set_kind(Kind kind) { flags = uint16_t((flags & ~(7 << 2)) | kind << 2); }
};

}  // namespace kx
