// The numbers under which code refers to variables, classes and functions, and what each session finds behind them.
#include "runtime/engine/links.h"

#include <map>
#include <mutex>
#include <shared_mutex>

#include "platform/memory/reserve.h"
#include "runtime/classes/classes.h"
#include "runtime/engine/calls/from_scripts.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/calls/external.h"
#include "runtime/engine/decode/decode.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/rebind.h"
#include "runtime/engine/slow.h"
#include "runtime/h/array.h"
#include "runtime/h/error.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/typedef.h"
#include "runtime/values/values.h"

namespace kx {

size_t most_links() {
  static const size_t count = addresses_are_short() ? 1 << 18 : 1 << 20;
  return count;
}

namespace {

// A link with its group's number.
struct Key {
  Link::Kind kind;
  uint16_t group;
  uint16_t number;
  uint16_t slot;
  uint16_t type;
  auto operator<=>(const Key&) const = default;
};

struct LinkTable {
  std::shared_mutex mutex;
  std::vector<Key> links;
  std::map<Key, uint32_t> numbers;
};
LinkTable& link_table() {
  static LinkTable* const all = new LinkTable;
  return *all;
}

Key key_of(uint32_t number) {
  std::shared_lock lock(link_table().mutex);
  return link_table().links[number];
}

CallTarget* global_function(ObThis* s, OB_GROUP_DATA* group, Key link) {
  OB_CLASS_ENTRY* type = ob_get_class_entry(s, group, link.type);
  const ClassPlace caller{group, type};
  uint16_t symbol = link.number;
  if (!type || !ob_func_indirect(s, group, type, symbol)) return nullptr;
  SessionClass* found = ob_session_class(s, group, type->descriptor.id);
  const auto slot = found ? function_slot(s, caller, link.number, *found->shared, link.slot) : std::nullopt;
  return slot && *slot < found->shared->targets.size() ? &found->targets[*slot] : nullptr;
}

void* find_linked(ObThis* s, Key link) {
  OB_GROUP_DATA* group = ob_group_data_srch(s, link.group);
  if (!group) return nullptr;
  switch (link.kind) {
    case Link::shared_variable: return ob_shared_lv(s, link.group, link.number);
    case Link::global_variable: return ob_global_indirect(s, group, link.number);
    case Link::object_class: return ob_session_class(s, group, link.number);
    case Link::function: return global_function(s, group, link);
  }
  return nullptr;
}

}  // namespace

uint32_t link_number(const Link& link) {
  const Key key{link.kind, link.group->id, link.number, link.slot, link.type};
  LinkTable& t = link_table();
  std::lock_guard lock(t.mutex);
  if (const auto known = t.numbers.find(key); known != t.numbers.end()) return known->second;
  if (t.links.size() >= most_links()) throw BadCode("too many references to variables and classes");
  t.links.push_back(key);
  return t.numbers[key] = uint32_t(t.links.size() - 1);
}

void* resolve_link(ObThis* s, uint32_t number) {
  void* const found = find_linked(s, key_of(number));
  if (!found && !s->engine.pending_exception) rt_error(s, err_bad_routine);
  return s->engine.links[number] = found;
}

void forget_links(ObThis* s, const OB_GROUP_DATA*) {
  // Rebuilding is rare and links may lead through other groups: all are looked up again.
  std::shared_lock lock(link_table().mutex);
  std::fill_n(s->engine.links, link_table().links.size(), nullptr);
  s->engine.calls->by_name.clear();
  s->engine.calls->events.clear();
  s->engine.calls->classes = {};
  s->engine.calls->named_classes.clear();
}

// ---- Natives

static std::u16string_view native_name(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  return prototype.alias == no_offset ? prototype_name(group, prototype) : group.types.names.text(prototype.alias);
}

NativeFunction native_address(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  return find_native(group.types.names.text(prototype.library), native_name(group, prototype));
}
NativeForms native_forms(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  return load_native(group.types.names.text(prototype.library), native_name(group, prototype));
}

int32_t native_missing(ObThis* s, const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  ot_get_dll_funcptr_by_name(s, group.types.names.text(prototype.library), native_name(group, prototype));
  return s->engine.pending_exception || s->engine.error_quiet;
}

static bool is_of_type(ObThis* s, const OBDATA& value, OB_CLASS_HNDL handle, bool array) {
  const DeclaredType type(handle_class(handle), handle_group(handle), array);
  if (value.is_null() || type.type == type_any) return true;
  // An array variable takes the items that it is given.
  if (value.is_array() && value.array && held_by_pointer(value.type) && value.array->item_type() != value.type)
    return false;
  if (!value.is_object()) return is_single(value, type.type) ? !array : !ot_check_types(s, type, DeclaredType(value));
  if (type.type < first_class_type || array) return false;
  return !value.object || value.object->isNonLocal() || object_is_a(s, value.object, handle);
}

bool check_native_argument(ObThis* s, const OBDATA& argument, OB_CLASS_HNDL type, bool array) {
  const OBDATA* value = argument.is_reference() ? ot_ref_place(s, *argument.ref) : &argument;
  if (!value) return !s->engine.pending_exception;
  const bool takes_all = argument.is_reference() && value->flags & flag_any && !value->is_object();
  if (takes_all || is_of_type(s, *value, type, array)) return true;
  rt_error(s, err_bad_routine);
  return false;
}

std::vector<Parameter> fixed_parameters(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  std::vector<Parameter> parameters;
  for (int i = 0; i < prototype.parameter_count(); ++i)
    if (const Parameter p = get_parameter(group, prototype, i); p.mode() != Parameter::open_list)
      parameters.push_back(p);
  return parameters;
}

bool check_native_arguments(ObThis* s, const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype,
                            std::span<const Slot> arguments) {
  for (int i = 0; i < prototype.parameter_count(); ++i) {
    const Parameter p = get_parameter(group, prototype, i);
    if (p.mode() == Parameter::open_list) break;
    if (size_t(i) >= arguments.size() || arguments[i].node.is_reference() != (p.mode() == Parameter::by_reference)) {
      rt_error(s, err_bad_routine);
      return false;
    }
    if (!check_native_argument(s, arguments[i].node, class_handle(group.id, p.type), p.is_array())) return false;
  }
  return true;
}

static const OB_PROTOTYPE* built_in_prototype(ObThis* s, uint16_t class_id, uint16_t slot) {
  OB_GROUP_DATA* group = s->typedef_group;
  const OB_CLASS_ENTRY* type = group ? ob_get_class_entry(s, group, class_id) : nullptr;
  if (!type || slot >= type->vtable.size() || type->vtable[slot].prototype >= type->prototypes.size()) return nullptr;
  return &type->prototypes[type->vtable[slot].prototype];
}

BuiltIn find_built_in(ObThis* s, uint16_t class_id, uint16_t slot) {
  const OB_PROTOTYPE* prototype = built_in_prototype(s, class_id, slot);
  if (!prototype) return {};
  const uint16_t result = prototype->return_type;
  return {native_address(*s->typedef_group, *prototype), result,
          result && result < type_code_count && result != type_any ? result : unknown_type,
          fixed_parameters(*s->typedef_group, *prototype), prototype_name(*s->typedef_group, *prototype)};
}

int32_t built_in_missing(ObThis* s, uint16_t class_id, uint16_t slot) {
  const OB_PROTOTYPE* prototype = built_in_prototype(s, class_id, slot);
  return prototype ? native_missing(s, *s->typedef_group, *prototype) : function_missing(s, slot);
}

}  // namespace kx
