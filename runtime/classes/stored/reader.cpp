// Reads compiled groups. Every length, count, offset and index is checked here, once, so that whoever uses a group can
// follow what it says: directory entries lead to class records, prototypes to routines, vtable records to slots.
#include <array>
#include <algorithm>
#include <cstring>
#include <mutex>

#include "platform/library/library.h"
#include "runtime/classes/class_ids.h"
#include "runtime/classes/declare.h"
#include "runtime/classes/groups.h"
#include "runtime/classes/internal.h"
#include "runtime/classes/stored/bytes.h"
#include "runtime/classes/stored/statistics.h"
#include "runtime/classes/stored/stored.h"
#include "runtime/model/session.h"

namespace kx {
namespace {

class Reader : public ByteReader {
 public:
  explicit Reader(std::span<const uint8_t> bytes, bool lasting = false) : ByteReader(bytes), lasting(lasting) {}

  const bool lasting;                 // the bytes are part of the program, so what can stay in them isn't copied
  size_t globals = 0;                 // global symbols of the group, to which variables may refer
  ByteReader* class_sizes = nullptr;  // the sizes of a lasting group's classes, if they are known
  ReadStatistics* statistics = nullptr;
};

// For the statistics: counts the bytes that are read until the end of the scope for a part of the group. Bytes that
// were counted for smaller parts meanwhile aren't counted again.
class Counted {
 public:
  Counted(const Reader& in, GroupPart part) : in_(in), part_(part), left_(in.left()) {
    if (in.statistics) [[unlikely]]
      counted_before_ = in.statistics->bytes;
  }
  ~Counted() {
    if (!in_.statistics) [[likely]]
      return;
    const size_t read = left_ - in_.left();
    const uint64_t counted_within = in_.statistics->bytes - counted_before_;
    in_.statistics->add(part_, read - counted_within);
  }
  Counted(const Counted&) = delete;
  Counted& operator=(const Counted&) = delete;

 private:
  const Reader& in_;
  const GroupPart part_;
  const size_t left_;
  uint64_t counted_before_ = 0;
};

// ---- Pools and tables

void ob_const_read(Reader& in, ConstPool& pool) {
  const Counted counted(in, GroupPart::constants);
  const uint32_t data = in.get<uint32_t>();
  const uint32_t mappings = in.get<uint32_t>();
  require(mappings % sizeof(ConstPool::Mapping) == 0);

  // The constants of a program stay in its bytes. Elsewhere, or where its texts lie at an odd address, they are copied.
  const bool is_aligned = reinterpret_cast<uintptr_t>(in.position()) % alignof(char16_t) == 0;
  if (in.lasting && is_aligned) {
    pool.fixed = {in.take(data), data};
  } else {
    in.array(pool.data, data);
  }
  in.array(pool.mappings, mappings / sizeof(ConstPool::Mapping));
}

// Before version 0x30001 a pool had no mappings, before 0x30011 their fields stood in another order.
void ob_old_const_read(Reader& in, ConstPool& pool, uint32_t version) {
  if (version >= 0x30011) return ob_const_read(in, pool);
  const uint32_t data = in.get<uint32_t>();
  uint32_t mappings = 0;
  if (version >= 0x30001) mappings = in.get<uint32_t>();
  require(mappings % sizeof(ConstPool::Mapping) == 0);
  in.array(pool.data, data);
  for (uint32_t i = 0; i < mappings / sizeof(ConstPool::Mapping); ++i) {
    const uint16_t kind = in.get<uint16_t>();
    const uint32_t offset = in.get<uint32_t>();
    pool.mappings.push_back({offset, kind, in.get<uint16_t>()});
  }
}

// What a symbol table is for, which decides how the values of its entries are read: directories have plain numbers.
enum class TableUse { directory, variables, fields };

OBDATA read_entry_node(const Reader& in, const StoredEntry& stored, TableUse use) {
  const StoredNode& node = stored.node;
  if (use == TableUse::directory) return load_plain_node(node);
  // A field that is read and written by functions has the place of their names for a value.
  if (use == TableUse::fields && stored.a & field_indirect) return load_plain_node(node);
  const int reference_kind = (node.flags & mode_mask) >> 6;  // the same bits as in LookupEntry::reference_kind()
  if (reference_kind == refers_to_symbol) {
    require(use == TableUse::variables && node.value < in.globals);
    return make_node(node.value, node.flags, node.type);
  }
  OBDATA result;
  require(load_value_node(node, result));
  return result;
}

void ob_looksym_read(Reader& in, SymbolTable& table, TableUse use) {
  const Counted counted(in, GroupPart::symbols);
  table.increment = in.get<uint16_t>();
  table.pool_increment = in.get<uint16_t>();
  table.buckets = in.get<uint16_t>();
  ob_const_read(in, table.names);
  const size_t size = in.get<uint16_t>();
  require(size % sizeof(StoredEntry) == 0);
  const uint8_t* from = in.take(size);
  table.entries.resize(size / sizeof(StoredEntry));
  for (LookupEntry& entry : table.entries) {
    StoredEntry stored;
    std::memcpy(&stored, from, sizeof stored);
    from += sizeof stored;
    entry = {stored.a, stored.b, stored.extra, stored.name, read_entry_node(in, stored, use)};
  }
  ob_build_symtab(table);
}

// ---- Routines

void ob_pcode_read(Reader& in, OB_PCODE_BLK& code) {
  const Counted counted(in, GroupPart::code);
  const uint16_t bytes = in.get<uint16_t>();
  const uint16_t lines = in.get<uint16_t>();
  code.depth = in.get<uint16_t>();
  require(bytes % 2 == 0);
  in.array(code.code, bytes / 2);
  in.array(code.lines, lines);
}

void ob_routlist_read(Reader& in, std::vector<Routine>& routines) {
  const Counted counted(in, GroupPart::routines);
  std::vector<StoredCell> cells;
  in.array(cells, in.get<uint16_t>());
  require(cells.size() <= most_routines);
  routines.resize(cells.size());
  for (size_t i = 0; i < cells.size(); ++i) {
    Routine& routine = routines[i];
    routine.kind = cells[i].kind;
    routine.prototype = cells[i].prototype;
    if (!routine.is_script()) continue;  // a free place
    ob_pcode_read(in, routine.code);
    ob_looksym_read(in, routine.locals, TableUse::variables);
    ob_const_read(in, routine.constants);
  }
}

// ---- Classes

OB_PROTOTYPE read_prototype(Reader& in) {
  const auto s = in.get<StoredPrototype>();
  OB_PROTOTYPE p;
  p.name = s.name;
  p.signature = s.signature;
  p.parameters = s.parameters;
  p.alias = s.alias;
  p.library = s.library;
  p.slot = s.slot;
  p.module = s.module;
  p.routine = s.routine;
  p.system_id = s.system_id;
  p.return_type = s.return_type;
  p.bits = s.bits;
  p.event_id = s.event_id;
  p.state = s.state;
  p.exception_count = s.exception_count;
  p.exceptions = s.exceptions;
  return p;
}

// Checks the numbers that other code follows without a check.
void check_class(OB_CLASS_ENTRY& type, size_t globals) {
  const size_t prototypes = type.prototypes.size();
  for (const OB_PROTOTYPE& p : type.prototypes) {
    require(simple_or_class(p.return_type));
    require(p.slot == no_entry || p.slot < type.header.slots);
    require(p.module == no_entry || p.module < type.modules.entries.size());
    const bool has_script = p.is_script() && p.routine != no_entry;
    if (has_script) require(routine_index(p.routine) < type.routines.size());
  }
  for (const CompiledSlot& c : type.compiled) require(c.slot < type.header.slots && c.prototype < prototypes);
  for (const EventMapEntry& e : type.event_map) require(e.slot < type.header.slots);
  // `modules` has the names of routines, each with the number of its prototype, or of a global symbol if the routine is
  // of another group. A deleted prototype may leave its name behind.
  for (LookupEntry& m : type.modules.entries) {
    if (m.is_outside_routine()) require(m.node.u < globals);
    else if (m.node.u >= prototypes) m.node.u = no_entry;
  }
}

template <class Record>
void read_part(Reader& in, GroupPart part, std::vector<Record>& records, size_t count) {
  const Counted counted(in, part);
  in.array(records, count);
}

void read_image(Reader& in, OB_CLASS_ENTRY& type, const StoredClassHeader& counts) {
  const Counted counted(in, GroupPart::images);
  type.image.reserve(counts.image);
  for (size_t i = 0; i < counts.image; ++i) {
    OBDATA node;
    require(load_value_node(in.get<StoredNode>(), node));
    type.image.push_back(node);
  }
}

void ob_read_class_body(Reader& in, OB_CLASS_ENTRY& type, const StoredClassHeader& counts) {
  const Counted counted(in, GroupPart::classes);
  ob_routlist_read(in, type.routines);
  read_part(in, GroupPart::vtables, type.compiled, counts.compiled);
  read_part(in, GroupPart::event_lookup, type.event_map, counts.event_map);
  ob_looksym_read(in, type.modules, TableUse::directory);
  ob_looksym_read(in, type.fields, TableUse::fields);
  read_image(in, type, counts);
  in.array(type.indirect_attributes, counts.indirect_attributes);
  type.prototypes.reserve(counts.prototypes);
  for (size_t i = 0; i < counts.prototypes; ++i) type.prototypes.push_back(read_prototype(in));
  check_class(type, in.globals);
}

OB_CLASS_HEADER class_header(const StoredClassHeader& s) {
  return {s.ancestor,      s.enclosing, s.functions,      s.events,      s.local_events,    s.current_routine,
          s.last_function, s.slots,     s.function_slots, s.event_slots, s.first_user_field};
}

// A directory entry leads to a class record or to a global symbol of this group.
void check_directory(const OB_GROUP_DATA& group) {
  const OB_TYPEDEF& types = group.types;
  for (const LookupEntry& entry : types.types.entries) {
    const int kind = entry.reference_kind();
    const bool is_type = entry.in_use() && kind != 3;  // an entry of the kind 3 stands for no type
    const bool is_only_reserved = entry.node.type == no_class;
    if (!is_type || is_only_reserved) continue;
    require(entry.node.u < (kind == refers_to_symbol ? group.globals.size() : types.classes.size()));
  }
}

void check_ids(const OB_GROUP_DATA& group) {
  for (const ClassSlot& type : group.types.classes) {
    const uint16_t id = type->descriptor.id;
    if (type->descriptor.in_use()) require(id == no_class || class_index(id) < group.types.types.entries.size());
  }
}

// Checks that the way from a class to its ancestors, or to the classes around it, never leads in a circle.
void check_chains(const OB_GROUP_DATA& group, uint16_t OB_CLASS_HEADER::*next) {
  const OB_TYPEDEF& types = group.types;
  auto follow = [&](const OB_CLASS_ENTRY& type) -> const OB_CLASS_ENTRY* {
    const uint16_t id = type.header.*next;
    // An id of another kind leads out of the group, as from a script's class to a built-in one.
    if (class_kind(id) == ClassKind::none || class_kind(id) != class_kind(type.descriptor.id)) return nullptr;
    if (class_index(id) >= types.types.entries.size()) return nullptr;
    const LookupEntry& entry = types.types.entries[class_index(id)];
    const bool is_of_this_group = entry.reference_kind() == 0;
    const bool has_record = entry.in_use() && is_of_this_group && entry.node.type != no_class;
    if (!has_record) return nullptr;
    return types.classes[entry.node.u].get();
  };
  for (const auto& type : types.classes) {
    size_t steps = 0;
    for (const OB_CLASS_ENTRY* c = type.get(); c; c = follow(*c)) {
      require(steps <= types.classes.size());  // else it is a circle
      ++steps;
    }
  }
}

// ---- Passing over a class. These follow the functions above that read the same parts.

void skip_pool(Reader& in) {
  const uint32_t data = in.get<uint32_t>();
  const uint32_t mappings = in.get<uint32_t>();
  in.take(data);
  in.take(mappings);
}

void skip_table(Reader& in) {
  in.take(6);  // three numbers, see ob_looksym_read
  skip_pool(in);
  in.take(in.get<uint16_t>());
}

void skip_class(Reader& in, const StoredClassHeader& counts) {
  std::vector<StoredCell> cells;
  in.array(cells, in.get<uint16_t>());
  for (const StoredCell& cell : cells) {
    if (cell.kind != 1) continue;  // only scripts have code, see Routine::is_script()
    const uint16_t code = in.get<uint16_t>();
    const uint16_t lines = in.get<uint16_t>();
    in.take(2 + code + lines * sizeof(OB_PCODE_BLK::Line));
    skip_table(in);
    skip_pool(in);
  }
  in.take(counts.compiled * sizeof(CompiledSlot) + counts.event_map * sizeof(EventMapEntry));
  skip_table(in);
  skip_table(in);
  in.take(counts.image * sizeof(StoredNode) + counts.indirect_attributes * sizeof(IndirectAttribute) +
          counts.prototypes * sizeof(StoredPrototype));
}

}  // namespace

// A class of a lasting group, as it lies in the program's bytes until somebody asks for it.
struct StoredClass {
  size_t globals;
  StoredDescriptor descriptor;
  StoredClassHeader header;  // classes only
  std::span<const uint8_t> body;

  OB_TYPE_DESCRIPT::Kind kind() const { return OB_TYPE_DESCRIPT{descriptor.flags}.kind(); }
  // Only classes and enumerations have more than a descriptor, and only if they are in use, which bit 0 says.
  bool has_body() const { return descriptor.flags & 1 && kind() <= OB_TYPE_DESCRIPT::an_enum; }
  uint16_t value_count() const { return descriptor.inherited_class; }  // of an enumeration, which inherits from none
};

namespace {

std::unique_ptr<OB_CLASS_ENTRY> read_entry(Reader& in, const StoredClass& stored) {
  auto type = std::make_unique<OB_CLASS_ENTRY>();
  const StoredDescriptor& d = stored.descriptor;
  type->descriptor = {d.flags, d.id, d.inherited_class, d.container_class, d.face};
  if (stored.kind() == OB_TYPE_DESCRIPT::a_class) type->header = class_header(stored.header);
  if (!stored.has_body()) return type;
  if (stored.kind() == OB_TYPE_DESCRIPT::a_class) ob_read_class_body(in, *type, stored.header);
  else in.array(type->values, stored.value_count());
  return type;
}

// Notes where the body of a class lies, without reading it.
void skip_entry(Reader& in, StoredClass& stored) {
  const uint8_t* begin = in.position();
  if (!stored.has_body()) return;
  if (in.class_sizes) in.take(in.class_sizes->get<uint32_t>());
  else if (stored.kind() == OB_TYPE_DESCRIPT::a_class) skip_class(in, stored.header);
  else in.take(stored.value_count() * sizeof(StoredEnumValue));
  stored.body = {begin, in.position()};
}

// Descriptors, and the headers of those that are classes.
std::vector<StoredClass> read_class_table(Reader& in, size_t slots, size_t header_count) {
  std::vector<StoredDescriptor> descriptors;
  std::vector<StoredClassHeader> headers;
  if (slots) {
    in.array(descriptors, slots);
    in.array(headers, header_count);
  }
  std::vector<StoredClass> result;
  result.reserve(slots);
  size_t next = 0;
  for (const StoredDescriptor& descriptor : descriptors) {
    StoredClass& stored = result.emplace_back(StoredClass{in.globals, descriptor, {}, {}});
    if (stored.kind() != OB_TYPE_DESCRIPT::a_class) continue;
    require(next < headers.size());
    stored.header = headers[next];
    ++next;
  }
  return result;
}

void ob_typedef_read(Reader& in, OB_GROUP_DATA& group) {
  const Counted counted(in, GroupPart::types);
  OB_TYPEDEF& types = group.types;
  const uint16_t slots = in.get<uint16_t>();
  const uint16_t headers = in.get<uint16_t>();
  ob_const_read(in, types.names);
  ob_const_read(in, types.arguments);
  ob_looksym_read(in, types.types, TableUse::directory);
  ob_looksym_read(in, types.enum_values, TableUse::directory);
  auto table = std::make_shared<std::vector<StoredClass>>(read_class_table(in, slots, headers));
  types.classes.reserve(slots);
  for (StoredClass& stored : *table) {
    if (in.lasting) {
      skip_entry(in, stored);
      types.classes.emplace_back(stored);
    } else {
      types.classes.emplace_back(read_entry(in, stored));
    }
  }
  check_directory(group);
  if (in.lasting) {  // its classes are read when they are first asked for, and the checks below would read them all
    types.stored = std::move(table);
    return;
  }
  check_ids(group);
  check_chains(group, &OB_CLASS_HEADER::ancestor);
  check_chains(group, &OB_CLASS_HEADER::enclosing);
}

// ---- The group

void ob_glbsym_read(Reader& in, OB_GROUP_DATA& group, uint32_t version) {
  const Counted counted(in, GroupPart::global_symbols);
  const uint16_t count = in.get<uint16_t>();
  if (version >= 0x30003) return in.array(group.globals, count);
  for (uint16_t i = 0; i < count; ++i) {  // five 16-bit fields
    GlobalSymbol symbol;
    symbol.name = in.get<uint16_t>();
    symbol.group = in.get<uint16_t>();
    symbol.type_id = in.get<uint16_t>();
    symbol.index = in.get<uint16_t>();
    symbol.flags = in.get<uint16_t>();
    group.globals.push_back(symbol);
  }
}

void read_head(Reader& in, OB_GROUP_DATA& group, const EntryHeader& header) {
  group.version = header.version;
  group.object_type = header.object_type;
  group.name = header.version < 0x30003 ? in.get<uint16_t>() : in.get<uint32_t>();
  group.edit_time = in.get<uint32_t>();
  group.compile_time = in.get<uint32_t>();
  group.flags = in.get<uint16_t>();
  if (header.version >= 0x30011) group.reserved = in.get<uint16_t>();
}

void read_faces(Reader& in, OB_GROUP_DATA& group, const EntryHeader& header) {
  if (!(header.flags & entry_has_faces)) return;
  group.face = in.get<Face>();
  for (uint16_t left = in.get<uint16_t>(); left; --left) group.known_faces.push_back(in.get<Face>());
  require(std::ranges::is_sorted(group.known_faces, {}, &Face::key));
}

void read_built_in_use(Reader& in, OB_GROUP_DATA& group, const EntryHeader& header) {
  group.parted = header.flags & entry_is_parted;
  if (!(header.flags & entry_has_built_in)) return;
  in.array(group.built_in.classes, in.get<uint16_t>());
  in.array(group.built_in.functions, in.get<uint16_t>());
  require(std::ranges::is_sorted(group.built_in.classes, {}, &BuiltInUse::Class::id));
}

// Whether a newer machine has written the entry, in a form that isn't known here.
bool is_newer(const EntryHeader& header) {
  return header.version > group_version || (header.flags & ~known_entry_flags);
}

template <class Read>
GroupResult guarded(Reader in, const Read& read) {
  auto group = std::make_unique<OB_GROUP_DATA>();
  try {
    const uint32_t code = read(in, *group);
    if (code != group_read) return {nullptr, code};
    return {std::move(group), group_read};
  } catch (const Damaged&) {
    return {nullptr, group_damaged};
  }
}

GroupResult read_group(const Reader& reader, SessionMode mode) {
  return guarded(reader, [&](Reader& in, OB_GROUP_DATA& group) -> uint32_t {
    const Counted counted(in, GroupPart::group);
    const auto header = in.get<EntryHeader>();
    if (header.version < group_version) return group_too_old;
    if (is_newer(header)) return group_too_new;
    if (!(header.flags & entry_is_complete)) return group_incomplete;
    read_head(in, group, header);
    const bool takes_all = mode == SessionMode::extension_import || mode == SessionMode::compile_planning;
    if (group.kind() == OB_GROUP_DATA::partially_built && !takes_all) return group_not_for_mode;
    ob_glbsym_read(in, group, header.version);
    in.globals = group.globals.size();
    ob_const_read(in, group.constants);
    read_faces(in, group, header);
    read_built_in_use(in, group, header);
    ob_looksym_read(in, group.shared, TableUse::variables);
    ob_typedef_read(in, group);
    return group_read;
  });
}

}  // namespace

GroupResult ob_group_read(std::span<const uint8_t> bytes, SessionMode mode, bool lasting) {
  return read_group(Reader(bytes, lasting), mode);
}

// The sizes by which skip_entry() passes over the classes of a lasting group.
std::vector<uint8_t> stored_class_sizes(std::span<const uint8_t> bytes) {
  const GroupResult read = ob_group_read(bytes, SessionMode::deployed, true);
  require(read.group != nullptr);
  ByteWriter sizes;
  for (const StoredClass& stored : *std::static_pointer_cast<std::vector<StoredClass>>(read.group->types.stored)) {
    if (stored.has_body()) sizes.put(uint32_t(stored.body.size()));
  }
  return std::move(sizes.out);
}

// Reads only the beginning of a group, up to its faces. This also works for groups of older versions.
GroupResult ob_group_glbsym_read(std::span<const uint8_t> bytes) {
  return guarded(Reader(bytes), [](Reader& in, OB_GROUP_DATA& group) -> uint32_t {
    const auto header = in.get<EntryHeader>();
    if (header.version < 0x10000) return group_too_old;
    if (is_newer(header)) return group_too_new;
    read_head(in, group, header);
    ob_glbsym_read(in, group, header.version);
    ob_old_const_read(in, group.constants, header.version);
    read_faces(in, group, header);
    return group_read;
  });
}

std::optional<GroupHeader> read_group_header(std::span<const uint8_t> bytes) {
  try {
    Reader in(bytes);
    const auto entry = in.get<EntryHeader>();
    GroupHeader result{entry.version, 0, 0, 0, entry.object_type, entry.flags, 0, 0};
    if (entry.version < 0x10000) return result;
    OB_GROUP_DATA group;
    read_head(in, group, entry);
    result.name = group.name;
    result.edit_time = group.edit_time;
    result.compile_time = group.compile_time;
    result.flags = group.flags;
    result.reserved = group.reserved;
    return result;
  } catch (const Damaged&) {
    return {};
  }
}

BuiltInClass describe_built_in(const OB_GROUP_DATA& built_in, uint16_t id) {
  const OB_TYPEDEF& types = built_in.types;
  const size_t index = class_index(id);
  if (class_kind(id) != ClassKind::system || index >= types.types.entries.size()) return {};
  const size_t slot = types.types.entries[index].node.u;
  if (slot >= types.classes.size()) return {};
  if (types.stored) {
    const StoredClass& stored = (*static_cast<const std::vector<StoredClass>*>(types.stored.get()))[slot];
    return {stored.header.image, stored.header.slots, stored.descriptor.face};
  }
  const OB_CLASS_ENTRY& type = *types.classes[slot];
  return {uint16_t(type.image.size()), type.header.slots, type.descriptor.face};
}

// A class that can't be read becomes an empty one. That isn't expected: the bytes are the program's own, and were
// checked when it was built.
OB_CLASS_ENTRY* ClassSlot::read() const {
  static std::mutex mutex;
  std::lock_guard lock(mutex);
  if (OB_CLASS_ENTRY* entry = entry_.load(std::memory_order_acquire)) return entry;
  std::unique_ptr<OB_CLASS_ENTRY> entry;
  try {
    Reader in(stored_->body, true);
    in.globals = stored_->globals;
    entry = read_entry(in, *stored_);
  } catch (const Damaged&) {
    entry = std::make_unique<OB_CLASS_ENTRY>();
  }
  if (entry->descriptor.is_class())
    entry->state = OB_CLASS_ENTRY::as_stored;  // ob_get_class_entry() adds what isn't stored, such as the vtable
  entry_.store(entry.get(), std::memory_order_release);
  return entry.release();
}

// ---- Entries of libraries

namespace {

template <class Read>
GroupResult read_library(const Library& library, std::u16string_view name, const Read& read) {
  try {
    const LibraryData data = library.read(name);
    const bool lasting = data.storage == nullptr;  // the bytes weren't copied: they are part of the program
    GroupResult result = read({reinterpret_cast<const uint8_t*>(data.bytes.data()), data.bytes.size()}, lasting);
    if (result.group) result.group->entry_name = name;
    return result;
  } catch (const LibraryError& error) {
    if (error.status == LibraryStatus::damaged) return {nullptr, group_damaged};
    return {nullptr, error.status == LibraryStatus::missing ? group_missing : group_not_opened};
  }
}

}  // namespace

GroupResult ob_read_group(const Library& library, std::u16string_view entry, SessionMode mode,
                          ReadStatistics* statistics) {
  return read_library(library, entry, [&](std::span<const uint8_t> bytes, bool lasting) {
    Reader in(bytes, lasting);
    in.statistics = statistics;
    const std::u16string name = std::u16string(entry).append(class_sizes_suffix);
    if (!lasting || !library.find(name)) return read_group(in, mode);
    const std::span<const std::byte> stored = library.read(name).bytes;
    ByteReader sizes({reinterpret_cast<const uint8_t*>(stored.data()), stored.size()});
    in.class_sizes = &sizes;
    return read_group(in, mode);
  });
}

GroupResult ob_read_group_globals(const Library& library, std::u16string_view entry) {
  return read_library(library, entry, [](std::span<const uint8_t> bytes, bool) { return ob_group_glbsym_read(bytes); });
}

GroupResult ob_read_group(const Library& library, std::u16string_view entry, SessionMode mode) {
  return ob_read_group(library, entry, mode, nullptr);
}

std::optional<GroupHeader> ob_read_group_header(Library& library, std::u16string_view entry) {
  constexpr size_t longest_head = 16;  // the most that read_head() reads
  std::array<uint8_t, sizeof(EntryHeader) + longest_head> bytes;
  if (library.open_entry(entry, Library::read_only) != LibraryStatus::ok) return {};
  const size_t size = library.read_entry(std::as_writable_bytes(std::span(bytes)));
  library.close_entry();
  return read_group_header(std::span(bytes).first(size));
}

}  // namespace kx
