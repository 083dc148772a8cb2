// Writes compiled groups. Live values become constants on the way. They are added to copies of the group's pools of
// constants, so that nothing changes in a group that is running.
#include <stdexcept>

#include "platform/text/text.h"
#include "runtime/classes/groups.h"
#include "runtime/classes/stored/bytes.h"
#include "runtime/classes/stored/stored.h"

namespace kx {
namespace {

// A number that must fit in 16 bits.
uint16_t count16(size_t count, const char* what, std::u16string_view where, size_t most = 0xFFFF) {
  if (count <= most) return uint16_t(count);
  throw std::length_error(to_utf8(where) + ": too many " + what + " (" + std::to_string(count) + ", at most " +
                          std::to_string(most) + ")");
}

void ob_const_write(ByteWriter& out, const ConstPool& pool) {
  out.put(uint32_t(pool.bytes().size()));
  out.put(uint32_t(pool.mappings.size() * sizeof(ConstPool::Mapping)));
  out.array(pool.bytes());
  out.array(pool.mappings);
}

// The pool of constants to which the live values of a table or image are added.
struct ValuePool {
  ConstPool& pool;
  uint32_t selector;  // a bit in each reference to the pool: pool_of_group, or 0 for that of a script

  StoredNode store(const OBDATA& node, std::u16string_view where) const {
    const std::optional<OBDATA> constant = constant_node(pool, selector, node);
    if (!constant) throw std::length_error(to_utf8(where) + ": a value can't be stored");
    return store_node(*constant);
  }
};

// A table of names. With `values`, its entries are variables with first values.
void ob_looksym_write(ByteWriter& out, const SymbolTable& table, std::u16string_view where,
                      const ValuePool* values = nullptr) {
  out.put(table.increment);
  out.put(table.pool_increment);
  out.put(table.buckets);
  ob_const_write(out, table.names);
  const uint16_t count = count16(table.entries.size(), "names", where, most_entries);
  out.put(uint16_t(count * sizeof(StoredEntry)));  // most_entries of them still fit in 16 bits
  for (size_t i = 0; i < table.entries.size(); ++i) {
    const LookupEntry& e = table.entries[i];
    const bool is_declared_here = e.reference_kind() == 0;  // else it stands for something in another group
    const bool is_value = values && is_declared_here;
    const StoredNode node = is_value ? values->store(e.node, table.name(uint16_t(i))) : store_node(e.node);
    out.put(StoredEntry{e.attributes, e.begun, /*bounds=*/e.extra, e.name, node});
  }
}

// ---- Classes

void write_routine(ByteWriter& out, const Routine& routine, std::u16string_view where) {
  const size_t code_bytes = routine.code.code.size() * 2;
  out.put(count16(code_bytes, "bytes of code in one script", where));
  out.put(count16(routine.code.lines.size(), "lines in one script", where));
  out.put(routine.code.depth);
  out.array(routine.code.code);
  out.array(routine.code.lines);
  ConstPool constants = routine.constants;
  const ValuePool values{constants, 0};
  ob_looksym_write(out, routine.locals, where, &values);
  ob_const_write(out, constants);
}

void ob_routlist_write(ByteWriter& out, const std::vector<Routine>& routines, std::u16string_view where) {
  out.put(count16(routines.size(), "scripts", where, most_routines));
  for (const Routine& routine : routines) out.put(StoredCell{routine.kind, routine.prototype});
  for (const Routine& routine : routines) {
    if (routine.is_script()) write_routine(out, routine, where);  // else the place is free
  }
}

StoredPrototype stored_prototype(const OB_PROTOTYPE& p) {
  return {.name = p.name,
          .signature = p.signature,
          .parameters = p.parameters,
          .alias = p.alias,
          .library = p.library,
          .slot = p.slot,
          .module = p.module,
          .routine = p.routine,
          .system_id = p.system_id,
          .return_type = p.return_type,
          .bits = p.bits,
          .event_id = p.event_id,
          .state = p.state,
          .exception_count = p.exception_count,
          .reserved = {0, 0},
          .exceptions = p.exceptions};
}

// The slots that the class implements itself. If its table of slots was never built, they are those with which the
// class was read.
std::vector<CompiledSlot> ob_get_class_vtab_routines(const OB_GROUP_DATA& group, const OB_CLASS_ENTRY& type) {
  if (type.vtable.empty()) return type.compiled;
  std::vector<CompiledSlot> result;
  for (size_t i = 0; i < type.vtable.size(); ++i) {
    const VtableSlot& slot = type.vtable[i];
    const bool has_routine = slot.prototype != no_entry;
    if (has_routine && slot.group == group.id && slot.type == type.descriptor.id)
      result.push_back({uint16_t(i), slot.prototype, slot.type});
  }
  return result;
}

StoredClassHeader stored_header(const OB_CLASS_ENTRY& type, size_t compiled, std::u16string_view where) {
  const OB_CLASS_HEADER& h = type.header;
  return {.ancestor = h.ancestor,
          .enclosing = h.enclosing,
          .prototypes = count16(type.prototypes.size(), "functions and events", where),
          .functions = h.functions,
          .events = h.events,
          .local_events = h.local_events,
          .current_routine = h.current_routine,
          .last_function = h.last_function,
          .slots = h.slots,
          .function_slots = h.function_slots,
          .event_slots = h.event_slots,
          .event_map = count16(type.event_map.size(), "events", where),
          .compiled = count16(compiled, "functions and events", where),
          .indirect_attributes = count16(type.indirect_attributes.size(), "properties", where),
          .image = count16(type.image.size(), "instance variables", where),
          .first_user_field = h.first_user_field};
}

void ob_write_class_body(ByteWriter& out, const OB_CLASS_ENTRY& type, const std::vector<CompiledSlot>& compiled,
                         std::u16string_view where, const ValuePool& values) {
  ob_routlist_write(out, type.routines, where);
  out.array(compiled);
  out.array(type.event_map);
  ob_looksym_write(out, type.modules, where);  // the names of functions and events
  ob_looksym_write(out, type.fields, where, &values);
  // The image has the first values of all fields, also of the inherited ones, which the table `fields` lacks.
  for (const OBDATA& node : type.image) out.put(values.store(node, where));
  out.array(type.indirect_attributes);
  for (const OB_PROTOTYPE& p : type.prototypes) out.put(stored_prototype(p));
}

void ob_typedef_write(ByteWriter& out, const OB_GROUP_DATA& group, const ValuePool& values) {
  const OB_TYPEDEF& types = group.types;
  const std::u16string_view where = group.group_name();
  ByteWriter descriptors;
  ByteWriter headers;
  ByteWriter bodies;
  uint16_t header_count = 0;
  for (const auto& type : types.classes) {
    const OB_TYPE_DESCRIPT& d = type->descriptor;
    const bool is_enum = d.kind() == OB_TYPE_DESCRIPT::an_enum;
    // The third number of the descriptor depends on the kind of type.
    const uint16_t third = is_enum ? count16(type->values.size(), "values of one type", where) : d.inherited_class;
    descriptors.put(StoredDescriptor{d.flags, d.id, third, d.container_class, d.face, 0});
    const std::u16string_view name = type_name(group, *type);
    std::vector<CompiledSlot> compiled;
    if (d.kind() == OB_TYPE_DESCRIPT::a_class) {
      compiled = ob_get_class_vtab_routines(group, *type);
      headers.put(stored_header(*type, compiled.size(), name));
      ++header_count;
    }
    if (!d.in_use()) continue;  // a type that isn't in use has a descriptor and perhaps a header, but no body
    if (d.kind() == OB_TYPE_DESCRIPT::a_class) ob_write_class_body(bodies, *type, compiled, name, values);
    if (is_enum) {
      for (const EnumValue& value : type->values) bodies.put(StoredEnumValue{value.name, value.value, 0});
    }
  }
  out.put(count16(types.classes.size(), "types", where));
  out.put(header_count);
  ob_const_write(out, types.names);
  ob_const_write(out, types.arguments);
  ob_looksym_write(out, types.types, where);
  ob_looksym_write(out, types.enum_values, where);
  out.append(descriptors);
  out.append(headers);
  out.append(bodies);
}

}  // namespace

// In the file the constants come before the sections that refer to them. But writing these sections adds to the
// constants, so they are written first, and put after the constants at the end.
std::vector<uint8_t> ob_group_write(const OB_GROUP_DATA& group, const std::vector<GlobalSymbol>* linked) {
  ConstPool constants = group.constants;
  const ValuePool values{constants, pool_of_group};
  ByteWriter behind_pool;
  ob_looksym_write(behind_pool, group.shared, group.group_name(), &values);
  ob_typedef_write(behind_pool, group, values);

  ByteWriter out;
  const bool uses_built_in = !group.built_in.classes.empty() || !group.built_in.functions.empty();
  uint16_t flags = entry_is_complete;
  if (group.face) flags |= entry_has_faces;
  if (uses_built_in) flags |= entry_has_built_in;
  if (group.parted) flags |= entry_is_parted;
  out.put(EntryHeader{group.version, group.object_type, flags});
  out.put(group.name);
  out.put(group.edit_time);
  out.put(group.compile_time);
  out.put(group.flags);
  out.put(group.reserved);
  const std::vector<GlobalSymbol>& globals = linked ? *linked : group.globals;
  out.put(count16(globals.size(), "global names", group.group_name()));
  for (GlobalSymbol symbol : globals) {
    if (!linked) symbol.group = no_group;  // the numbers of groups only mean something within a session
    if (!linked && symbol.is_reference()) symbol.unresolve();
    out.put(symbol);
  }
  ob_const_write(out, constants);
  if (group.face) {
    out.put(group.face);
    out.put(count16(group.known_faces.size(), "objects that it uses", group.group_name()));
    out.array(group.known_faces);
  }
  if (uses_built_in) {
    out.put(count16(group.built_in.classes.size(), "classes that it uses", group.group_name()));
    out.array(group.built_in.classes);
    out.put(count16(group.built_in.functions.size(), "functions that it uses", group.group_name()));
    out.array(group.built_in.functions);
  }
  out.append(behind_pool);
  return std::move(out.out);
}

}  // namespace kx
