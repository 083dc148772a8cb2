// The shared and global variables that groups declare: each session has its own copies. Also the way from a reference
// in one group to the variable or function of another group that it stands for.
#include "runtime/classes/faces.h"
#include "runtime/classes/internal.h"
#include "runtime/model/error.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// Whether the variable is a structure or an array of structures. Such a variable begins with objects, whose classes may
// run code, so it has to wait until the group is complete.
bool begins_with_objects(const LookupEntry& variable) {
  if (!variable.in_use() || variable.reference_kind()) return false;  // deleted, or declared by another group
  const OBDATA& n = variable.node;
  if (!n.is_class() || n.flags & flag_enumerated) return false;
  return n.flags & flag_autoinstantiate;
}

void init_variable(ObThis* s, OB_GROUP_DATA& group, LookupEntry& variable) {
  OBDATA& n = variable.node;
  const bool is_unset_array = n.is_array() && n.style() != style_constant;  // the declaration gives its items no values
  if (is_unset_array) {
    const std::optional<ArrayBounds> bounds = get_array_bounds(group.shared.names, variable.extra);
    if (bounds) n = ob_init_array(s, *bounds, class_handle(n.group, n.type));
    n.flags |= flag_in_use;
    return;
  }
  if (!stays_in_pool(n)) n = constant_value(s, group.constants, n);
  ot_init_var_node(s, n);  // makes a structure's object, or the memory of a blob with a declared length
}

// Makes the objects with which a variable begins, unless it begins with none, or they were made before. They are made
// at the latest when the variable is first used, so constructors find all other variables ready, whatever their order.
void make_objects(ObThis* s, OB_GROUP_DATA& group, LookupEntry& variable) {
  OBDATA& n = variable.node;
  if (!begins_with_objects(variable) || variable.begun) return;  // they exist, or are being made
  if (n.u && !n.is_array()) return;
  variable.begun = true;  // before the constructors ask for the variable
  const WatchedPlace place(s, n);
  if (n.u) {  // items are missing, after one whose constructor has failed
    for (uint32_t i = 0; place.exists() && n.array && i < n.array->count; ++i) ot_init_var_node(s, *n.array->at(i));
  } else {
    init_variable(s, group, variable);
  }
  if (!place.exists() || s->engine.halt_flag()) return;
  bool has_failed = !n.u;
  for (uint32_t i = 0; n.is_array() && n.array && i < n.array->count; ++i) has_failed |= !n.array->at(i)->object;
  if (has_failed) variable.begun = false;  // the next use tries again
}

// The session's own copies of the group's variables. They are made when the session first asks for them, and again when
// the group has declared more.
std::vector<LookupEntry>& variables_of(ObThis* s, OB_GROUP_DATA& group) {
  if (s->group_table[group.id].shared.size() < group.shared.entries.size()) init_shared_variables(s, group);
  return s->group_table[group.id].shared;
}

}  // namespace

OBDATA* ob_get_shared_var_node(ObThis* s, OB_GROUP_DATA* group, uint16_t index) {
  if (!group || group->id >= s->group_table.size()) return nullptr;
  std::vector<LookupEntry>& variables = variables_of(s, *group);
  if (index >= variables.size()) return nullptr;
  LookupEntry& variable = variables[index];
  if (s->running) make_objects(s, *group, variable);
  return &variable.node;
}

void init_shared_variables(ObThis* s, OB_GROUP_DATA& group) {
  // The group is looked up in the table each time: old values have destructors, which can load groups and so move it.
  ob_free_symtab_values(s, s->group_table[group.id].shared);
  s->group_table[group.id].shared = group.shared.entries;
  for (LookupEntry& variable : s->group_table[group.id].shared) {
    OBDATA& n = variable.node;
    const bool has_value = variable.in_use() && !variable.reference_kind();
    if (!has_value) {
      n = make_node(0, n.flags & flag_in_use, type_void);
      continue;
    }
    variable.begun = false;
    n.flags &= value_flags;
    // The numbers of classes, and the places of some constants, have a meaning only together with their group.
    const bool has_group = n.is_class() || needs_declaring_group(n);
    n.group = has_group ? group.id : no_group;
    if (!begins_with_objects(variable)) init_variable(s, group, variable);
  }
}

void ob_init_group_objects(ObThis* s, OB_GROUP_DATA& group) {
  if (s->mode == SessionMode::no_scripts) return;  // the objects' constructors are scripts
  for (LookupEntry& variable : variables_of(s, group)) make_objects(s, group, variable);
}

OBDATA* ob_get_global_var_data(ObThis* s, std::u16string_view name) {
  const GlobalDeclaration found = ob_global_decl_search(s, name);
  if (found.group == no_group) return nullptr;
  return ob_get_shared_var_node(s, ob_group_data_srch(s, found.group), found.index);
}

// `index` comes as the number of a global symbol of the group. It becomes the variable's number in the group that
// declares the variable, which `group` then is.
OBDATA* ob_global_indirect(ObThis* s, OB_GROUP_DATA*& group, uint16_t& index) {
  GlobalSymbol* symbol = session_symbol(s, *group, index);
  if (!symbol) return nullptr;

  // The variable may have got another type since this group was compiled.
  if (symbol->is_reference()) {
    const OB_GROUP_DATA& user = *group;
    if (!resolve_symbol(s, *group, *symbol)) return nullptr;
    group = ob_group_data_srch(s, symbol->group);
    if (group && has_variable_changed_for(*group, symbol->index, user)) {
      const std::u16string_view name = user.constants.text(symbol->name);
      const std::u16string text =
          format_text(u"%s: the global variable '%s' has changed its type", message_text(err_property), name);
      raise_error_text(s, err_property, text);
      return nullptr;
    }
  }
  index = symbol->index;
  return ob_get_shared_var_node(s, group, index);
}

bool ob_func_indirect(ObThis* s, OB_GROUP_DATA*& group, OB_CLASS_ENTRY*& type, uint16_t& symbol) {
  for (int steps = 0; steps < most_ancestors; ++steps) {  // damaged libraries can make circles
    if (!type || symbol >= type->modules.entries.size()) return false;
    const LookupEntry& entry = type->modules.entries[symbol];
    if (!entry.is_outside_routine()) return true;

    // One step on, to the class and the entry of its `modules` that the reference names.
    GlobalSymbol* reference = session_symbol(s, *group, uint32_t(entry.node.u));
    if (!reference) return false;
    if (reference->is_reference()) {
      if (!resolve_symbol(s, *group, *reference)) return false;
      group = ob_group_data_srch(s, reference->group);
    }
    const uint16_t class_id = reference->type_id;
    symbol = reference->index;
    type = group ? ob_get_class_entry(s, group, class_id) : nullptr;
  }
  return false;
}

}  // namespace kx
