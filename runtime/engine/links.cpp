// The numbers under which code refers to variables, classes and functions, and what each session finds behind them.
#include "runtime/engine/links.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <utility>

#include "runtime/classes/classes.h"
#include "runtime/engine/calls/from_scripts.h"
#include "runtime/engine/calls/external.h"
#include "runtime/engine/decode/decode.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/rebind.h"
#include "runtime/engine/slow.h"
#include "runtime/model/array.h"
#include "runtime/model/error.h"
#include "runtime/objmgr/groups/group_loader.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/typedef.h"
#include "runtime/values/values.h"

namespace kx {

// The code of the built-in classes has the numbers below this one, and that of each loader those from here on.
constexpr uint32_t first_of_loaders = 256;

class LinkNumbers {
 public:
  explicit LinkNumbers(uint32_t first, uint32_t end = INT32_MAX) : first_(first), end_(end) {}
  uint32_t number(const Link&);
  Link link(uint32_t number) {
    const std::shared_lock lock(mutex_);
    return links_[number - first_];
  }

 private:
  const uint32_t first_, end_;  // the numbers that it can give out: from the first one up to `end_`
  std::shared_mutex mutex_;
  std::vector<Link> links_;
  std::map<Link, uint32_t> numbers_;
};

uint32_t LinkNumbers::number(const Link& link) {
  const std::lock_guard lock(mutex_);
  if (const auto known = numbers_.find(link); known != numbers_.end()) return known->second;
  const uint32_t number = first_ + uint32_t(links_.size());
  if (number == end_) throw BadCode("too many references to variables and classes");
  links_.push_back(link);
  numbers_[link] = number;
  return number;
}

std::shared_ptr<LinkNumbers> new_link_numbers() { return std::make_shared<LinkNumbers>(first_of_loaders); }

namespace {

LinkNumbers& numbers_of(ObThis* s, bool built_in) {
  // Never freed: threads may still decode while the process ends.
  static auto* const of_built_in_classes = new LinkNumbers(0, first_of_loaders);
  return built_in ? *of_built_in_classes : *s->group_loader->links;
}

// The function that a class calls by a symbol of its own, or null.
CallTarget* global_function(ObThis* s, OB_GROUP_DATA* group, Link link) {
  OB_CLASS_ENTRY* type = ob_get_class_entry(s, group, link.type);
  const ClassPlace caller{group, type};
  uint16_t symbol = link.number;
  // From here on, `group` and `type` are those that have the function.
  if (!type || !ob_func_indirect(s, group, type, symbol)) return nullptr;
  SessionClass* found = session_class(s, group, type->descriptor.id);
  if (!found) return nullptr;
  // The link has the slot that the code names. In another version of the class, the function may have another slot.
  const auto slot = function_slot(s, caller, link.number, *found->shared, link.slot);
  if (!slot || *slot >= found->shared->targets.size()) return nullptr;
  return &found->targets[*slot];
}

void* find_linked(ObThis* s, Link link) {
  OB_GROUP_DATA* group = ob_group_data_srch(s, link.group);
  if (!group) return nullptr;
  switch (link.kind) {
    case Link::shared_variable: return ob_shared_lv(s, link.group, link.number);
    case Link::global_variable: return ob_global_indirect(s, group, link.number);
    case Link::object_class: return session_class(s, group, link.number);
    case Link::function: return global_function(s, group, link);
  }
  return nullptr;
}

}  // namespace

uint32_t link_number(ObThis* s, const Link& link) {
  return numbers_of(s, link.group == s->typedef_group_id).number(link);
}

void* follow_link(ObThis* s, uint32_t number) {
  CallRecords& calls = *s->engine.calls;
  const bool has_place = number < calls.link_places;
  if (void* const known = has_place ? s->engine.links[number] : nullptr) return known;
  void* const found = find_linked(s, numbers_of(s, number < first_of_loaders).link(number));
  if (!found && !s->engine.pending_exception) rt_error(s, err_bad_routine);
  const bool has_failed = !found || s->engine.pending_exception;  // as the constructor of a variable's object can
  if (has_failed || !has_place) return found;
  s->engine.links[number] = found;
  calls.links_end = std::max<size_t>(calls.links_end, number + 1);
  return found;
}

// All links are forgotten, and looked up again: groups are seldom rebuilt, and a link may lead through several groups.
void forget_links(ObThis* s) {
  std::fill_n(s->engine.links, std::exchange(s->engine.calls->links_end, 0), nullptr);
  s->engine.calls->by_name.clear();
  s->engine.calls->events.clear();
  s->engine.calls->classes = {};
  s->engine.calls->named_classes.clear();
}

// ---- Natives

static std::u16string_view native_name(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  if (prototype.alias == no_offset) return prototype_name(group, prototype);
  return group.types.names.text(prototype.alias);
}

NativeFunction native_address(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  return find_native(group.types.names.text(prototype.library), native_name(group, prototype));
}
NativeForms native_forms(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  return load_native(group.types.names.text(prototype.library), native_name(group, prototype));
}

// Looks for the native once more, which raises the error that tells what is missing. False when this error ends the
// run; true when it is pending as an exception, or when errors are dropped (`error_quiet`).
int32_t native_missing(ObThis* s, const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  ot_get_dll_funcptr_by_name(s, group.types.names.text(prototype.library), native_name(group, prototype));
  return s->engine.pending_exception || s->engine.error_quiet;
}

// Whether a native that declares such a parameter can take the value as it is. Natives rely on that.
static bool is_of_type(ObThis* s, const OBDATA& value, OB_CLASS_HNDL handle, bool array) {
  const DeclaredType type(handle_class(handle), handle_group(handle), array);
  if (value.is_null() || type.type == type_any) return true;
  // The array in a variable may have items of another type than the variable says. Then a native that expects texts or
  // the like would take numbers for pointers.
  const bool has_pointers = value.is_array() && value.array && held_by_pointer(value.type);
  if (has_pointers && value.array->item_type() != value.type) return false;
  if (!value.is_object()) {
    if (is_single(value, type.type)) return !array;
    return !ot_check_types(s, type, DeclaredType(value));  // which answers what is wrong with them, or 0
  }
  if (type.type < first_class_type || array) return false;
  if (!value.object || value.object->isNonLocal()) return true;  // a proxy
  return object_is_a(s, value.object, handle);
}

bool check_native_argument(ObThis* s, const OBDATA& argument, OB_CLASS_HNDL type, bool array) {
  const OBDATA* value = argument.is_reference() ? referred_place(s, *argument.ref) : &argument;
  if (!value) return !s->engine.pending_exception;  // errors may be dropped: natives take a missing place as a null
  // The variable behind a reference may be declared as an any, which takes whatever the native stores. Only an object
  // in it has to be of the parameter's class.
  const bool takes_all = argument.is_reference() && value->flags & flag_any && !value->is_object();
  if (takes_all || is_of_type(s, *value, type, array)) return true;
  rt_error(s, err_bad_routine);
  return false;
}

std::vector<Parameter> fixed_parameters(const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype) {
  std::vector<Parameter> parameters;
  for (int i = 0; i < prototype.parameter_count(); ++i) {
    const Parameter parameter = get_parameter(group, prototype, i);
    if (parameter.mode() != Parameter::open_list) parameters.push_back(parameter);
  }
  return parameters;
}

bool check_native_arguments(ObThis* s, const OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype,
                            std::span<const Slot> arguments) {
  for (int i = 0; i < prototype.parameter_count(); ++i) {
    const Parameter parameter = get_parameter(group, prototype, i);
    if (parameter.mode() == Parameter::open_list) break;
    const bool by_reference = parameter.mode() == Parameter::by_reference;
    if (size_t(i) >= arguments.size() || arguments[i].node.is_reference() != by_reference) {
      rt_error(s, err_bad_routine);
      return false;
    }
    const OB_CLASS_HNDL type = class_handle(group.id, parameter.type);
    if (!check_native_argument(s, arguments[i].node, type, parameter.is_array())) return false;
  }
  return true;
}

static const OB_PROTOTYPE* built_in_prototype(ObThis* s, uint16_t class_id, uint16_t slot) {
  OB_GROUP_DATA* group = s->typedef_group;
  const OB_CLASS_ENTRY* type = group ? ob_get_class_entry(s, group, class_id) : nullptr;
  if (!type || slot >= type->vtable.size()) return nullptr;
  const uint16_t prototype = type->vtable[slot].prototype;
  return prototype < type->prototypes.size() ? &type->prototypes[prototype] : nullptr;
}

BuiltIn find_built_in(ObThis* s, uint16_t class_id, uint16_t slot) {
  const OB_PROTOTYPE* prototype = built_in_prototype(s, class_id, slot);
  if (!prototype) return {};
  const uint16_t result = prototype->return_type;
  const bool tells_type = result && result < type_code_count && result != type_any;
  return {.address = native_address(*s->typedef_group, *prototype),
          .return_type = result,
          .known_type = tells_type ? result : unknown_type,
          .parameters = fixed_parameters(*s->typedef_group, *prototype),
          .name = prototype_name(*s->typedef_group, *prototype)};
}

int32_t built_in_missing(ObThis* s, uint16_t class_id, uint16_t slot) {
  const OB_PROTOTYPE* prototype = built_in_prototype(s, class_id, slot);
  if (prototype) return native_missing(s, *s->typedef_group, *prototype);
  return function_missing(s, slot);
}

}  // namespace kx
