// Checks that a group from a library doesn't contradict itself. The reader has made sure that all numbers lead
// somewhere; here the things that they lead to are compared. Code relies on a variable being what its declaration says:
// if whoever stores took it for a number, and whoever frees it for an object, a number would become an address.
#include <algorithm>

#include "platform/text/text.h"
#include "runtime/classes/class_ids.h"
#include "runtime/classes/internal.h"
#include "runtime/classes/stored/stored.h"

namespace kx {
namespace {

// ---- Values. The style of each says how it is held: in the node itself, on the heap, or as a constant in a pool.

bool is_cursor(uint16_t type) { return type == type_cursor || type == type_dbproc; }

// Whether a single value of the type can be held in the way that the flags say.
bool flags_fit(uint16_t type, uint16_t flags) {
  const int style = (flags & style_mask) >> style_shift;
  if (!simple_or_class(type) || class_kind(type) == ClassKind::none) return false;
  if (type >= first_class_type) {
    const int wanted = flags & flag_enumerated ? style_word : style_heap;
    return style == wanted;
  }
  const bool takes_any_style = type == type_any || type == type_void || type == type_basictype || is_cursor(type);
  if (takes_any_style) return true;
  const int usual = (flags_of_type(type) & style_mask) >> style_shift;
  if (style == usual) return true;
  if (type == type_blob && style == style_long) return true;  // it only says how long the blob is to be
  return usual == style_heap && style == style_constant;
}

// The two pools that a constant can lie in. Outside of routines both are the group's.
struct Pools {
  const ConstPool& group;
  const ConstPool& local;
  const ConstPool& of(const OBDATA& constant) const { return constant.u & pool_of_group ? group : local; }
};

bool item_fits(const ConstPool&, const OBDATA&);

// Whether the value is of a kind that its type can have, and a constant lies in the pool. The constant of a cursor is
// the record of its SQL statement, which is checked when the statement is used.
bool single_value_fits(const ConstPool& pool, const OBDATA& n) {
  if (!flags_fit(n.type, n.flags)) return false;
  if (n.style() != style_constant || is_cursor(n.type)) return true;
  if (n.type == type_any) {
    const std::optional<OBDATA> held = get_any_constant(pool, uint32_t(n.u));
    return held && item_fits(pool, *held);
  }
  if (n.type == type_double || n.type == type_longlong) return pool.at(uint32_t(n.u), sizeof(uint64_t));
  return !pooled_value(pool, uint32_t(n.u), n.type).empty();
}

// Whether the value can stand within a constant, as the item of an array or the value of an any. Cursors and anys
// can't (`stays_in_pool`), so these two functions call each other only once.
bool item_fits(const ConstPool& pool, const OBDATA& n) {
  const bool is_plain = !n.is_array() && !(n.flags & mode_mask);  // only arguments have a mode
  return is_plain && !stays_in_pool(n) && single_value_fits(pool, n);
}

// Each group has its own numbers for classes, so only their kinds can be compared.
bool same_kind(const OBDATA& a, const OBDATA& b) {
  if (!a.is_class()) return a.type == b.type;
  return b.is_class() && a.is_enumerated() == b.is_enumerated();
}

// Whether items of the array's type can be held in the way that the flags say. Without flags they are held as usual for
// the type.
bool items_can_have(const OBDATA& array, uint16_t item_flags) {
  if (!item_flags) return flags_fit(array.type, flags_of_type(array.type));
  const OBDATA item = make_node(0, item_flags, array.type);
  return flags_fit(item.type, item.flags) && item.style() != style_constant;
}

bool array_fits(const ConstPool& pool, const OBDATA& n) {
  if (is_cursor(n.type)) return false;
  if (n.style() != style_constant) return n.style() == style_heap && items_can_have(n, /*item_flags=*/0);
  const std::optional<ArrayConstant> array = get_array_constant(pool, uint32_t(n.u));
  if (!array || !items_can_have(n, array->item_flags)) return false;
  if (!array->unbounded && array->bounds.empty()) return false;
  const OBDATA empty = make_node(0, array->item_flags, n.type);
  for (const OBDATA& item : array->items) {
    if (n.type != type_any && !same_kind(empty, item)) return false;
    if (!item_fits(pool, item)) return false;
  }
  return true;
}

bool value_fits(const Pools& pools, const OBDATA& n) {
  if (n.is_array()) return array_fits(pools.of(n), n);
  return single_value_fits(pools.of(n), n);
}

// ---- Tables

bool variable_fits(const Pools& pools, const SymbolTable& table, const LookupEntry& variable) {
  if (!value_fits(pools, variable.node)) return false;
  if (!variable.node.is_array()) return true;
  // The pool with the table's names also has the bounds of its arrays.
  const std::optional<ArrayBounds> declared = get_array_bounds(table.names, variable.extra);
  if (!declared) return false;
  if (!declared->unbounded && declared->bounds.empty()) return false;
  return items_can_have(variable.node, declared->item_flags);
}

// Checks the variables of a group or script. The first variables of a script are its parameters. After them there are
// only the script's own variables, and names for variables of other groups.
bool variables_fit(const Pools& pools, const SymbolTable& table, size_t parameters = 0) {
  for (size_t i = 0; i < table.entries.size(); ++i) {
    const LookupEntry& variable = table.entries[i];
    if (i >= parameters) {
      if (variable.reference_kind() == refers_to_symbol) continue;  // the name of another group's variable
      if (variable.reference_kind()) return false;
    }
    if (!variable_fits(pools, table, variable)) return false;
  }
  return true;
}

bool fields_fit(const OB_GROUP_DATA& group, const OB_CLASS_ENTRY& type) {
  const Pools pools{group.constants, group.constants};
  const auto field_fits = [&](const LookupEntry& field) {
    // An indirect field has functions in place of a value.
    if (!field.in_use() || field.attributes & field_indirect) return true;
    return !field.reference_kind() && variable_fits(pools, type.fields, field);
  };
  return std::ranges::all_of(type.fields.entries, field_fits);
}

// Callers go by the prototype and the script by its variables, so both must say the same of the parameters.
bool script_fits(const OB_GROUP_DATA& group, OB_CLASS_ENTRY& type, const OB_PROTOTYPE& prototype) {
  const bool has_script = prototype.is_script() && prototype.routine != no_entry;
  if (!has_script) return true;
  const Routine& routine = *ob_fetch_routine(type, prototype.routine);
  if (routine.kind == Routine::free_place) return true;
  if (!routine.is_script()) return false;
  const size_t count = size_t(prototype.parameter_count());
  for (size_t i = 0; i < std::min(count, routine.locals.entries.size()); ++i) {
    const Parameter p = get_parameter(group, prototype, int(i));
    const LookupEntry& variable = routine.locals.entries[i];
    const OBDATA& n = variable.node;
    const bool has_type = n.is_class() ? p.type >= first_class_type : p.type == n.type;
    if (!has_type || p.is_array() != n.is_array()) return false;
    const bool by_reference = p.mode() == Parameter::by_reference;
    if (variable.reference_kind() == refers_to_symbol || n.is_reference() != by_reference) return false;
  }
  return variables_fit({group.constants, routine.constants}, routine.locals, count);
}

// Each type has an entry in the directory and a record, which must name each other. `own`: the kind of the classes that
// the group itself declares. An `inherited` record only refers to a class that another group declares within one of its
// classes.
bool directory_fits(const OB_GROUP_DATA& group, ClassKind own) {
  const std::vector<LookupEntry>& entries = group.types.types.entries;
  for (size_t slot = 0; slot < group.types.classes.size(); ++slot) {
    const OB_TYPE_DESCRIPT& d = group.types.classes[slot]->descriptor;
    if (!d.in_use()) continue;
    if (class_kind(d.id) != own) return false;
    const LookupEntry& entry = entries[class_index(d.id)];
    const bool inherited = d.kind() == OB_TYPE_DESCRIPT::inherited;
    const int reference_kind = inherited ? refers_to_inner_class : 0;
    if (!entry.in_use() || entry.node.u != slot || entry.reference_kind() != reference_kind) return false;
    // The class around an inherited one must be of another group.
    if (inherited && !ob_is_class_indirect(group, d.container_class)) return false;
  }
  for (size_t i = 0; i < entries.size(); ++i) {
    const LookupEntry& entry = entries[i];
    const int kind = entry.reference_kind();
    const bool names_record = kind == 0 || kind == refers_to_inner_class;
    const bool has_record = names_record && entry.node.u < group.types.classes.size();
    if (!entry.in_use() || !has_record) continue;
    const OB_TYPE_DESCRIPT& d = group.types.classes[entry.node.u]->descriptor;
    if (!d.in_use() || class_index(d.id) != i) return false;
  }
  return true;
}

}  // namespace

bool same_shape(const OBDATA& a, const OBDATA& b) {
  if (a.is_array() != b.is_array()) return false;
  // The node of an array doesn't tell whether its items are enumerated values.
  if (a.is_array() && a.is_class()) return b.is_class();
  return same_kind(a, b);
}

bool check_group(const OB_GROUP_DATA& group, bool built_in) {
  if (!directory_fits(group, built_in ? ClassKind::system : ClassKind::group)) return false;
  if (!variables_fit({group.constants, group.constants}, group.shared)) return false;
  return std::ranges::all_of(group.types.classes, [&](const ClassSlot& type) {
    const auto fits = [&](const OB_PROTOTYPE& prototype) { return script_fits(group, *type, prototype); };
    return fields_fit(group, *type) && std::ranges::all_of(type->prototypes, fits);
  });
}

// ---- What a class has stored of its ancestor

namespace {

// A function or event in a slot that the ancestor has, too, must have the ancestor's name. All slots after those of
// the ancestor must be filled by the class itself.
bool slots_fit(ObThis* s, const ClassPlace& type, const ClassPlace& ancestor) {
  const size_t inherited = ancestor ? ancestor.entry->vtable.size() : 0;
  size_t added = 0;
  for (const CompiledSlot& own : type.entry->compiled) {
    const PrototypePlace above = ob_type_vtable_module_srch(s, ancestor, own.slot);
    const std::u16string_view name = type.group->types.names.text(type.entry->prototypes[own.prototype].name);
    if (above && !same_name(above.owner.group->types.names.text(above.prototype->name), name)) return false;
    if (own.slot >= inherited) ++added;
  }
  return type.entry->header.slots == inherited + added;
}

}  // namespace

StoredTables check_stored_tables(ObThis* s, const ClassPlace& type, const ClassPlace& ancestor) {
  // The image ends with the values of the fields that the class itself declares. These are taken off, beginning with
  // the last one. What is left must be the ancestor's image.
  std::span<const OBDATA> image = type.entry->image;
  const Pools pools{type.group->constants, type.group->constants};
  const std::vector<LookupEntry>& fields = type.entry->fields.entries;
  for (auto field = fields.rbegin(); field != fields.rend(); ++field) {
    if (!field->in_use() || field->attributes & field_no_slot) continue;
    if (image.empty() || image.back().type != field->node.type || !same_shape(image.back(), field->node))
      return StoredTables::damaged;
    image = image.first(image.size() - 1);
  }
  std::span<const OBDATA> inherited;
  if (ancestor) inherited = ancestor.entry->image;
  if (!std::ranges::equal(image, inherited, same_shape)) return StoredTables::of_other_ancestor;
  for (const OBDATA& n : type.entry->image) {
    if (n.flags & mode_mask) return StoredTables::damaged;  // only arguments have a mode
    if (needs_declaring_group(n)) continue;                 // its value is read from the declaration
    if (!value_fits(pools, n)) return StoredTables::damaged;
  }
  return slots_fit(s, type, ancestor) ? StoredTables::usable : StoredTables::of_other_ancestor;
}

}  // namespace kx
