// How scripts call extensions: methods of native objects, and global functions of modules.
#include <cstring>

#include "features/extension/modules/module.h"
#include "features/extension/session/places.h"
#include "runtime/engine/calls/from_runtime.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/nonvisualobject.h"
#include "runtime/typedef/ids/types.h"

namespace kx::extension {

void report(ObThis* s, ErrorNumber failure, const NativeCall& call, std::u16string_view module,
            std::u16string_view type, std::u16string_view routine) {
  if (s->engine.halt_flag()) return;
  std::u16string text(message_text(failure));
  if (!call.mistake.empty()) text.append(u": ").append(call.mistake);
  // This error takes the place of an exception that the call has left.
  OB_OBJECT_BASE* const earlier = std::exchange(s->engine.pending_exception, nullptr);
  if (earlier) release_object(s, earlier);
  rt_create_kxx_runtime_error(s, text, module, type, routine);
}

// ---- Arguments and results

namespace {

// Converts an argument to the parameter's type, as calls of script functions do. False when the value doesn't fit.
bool convert(ObThis* s, OBDATA& value, const OB_GROUP_DATA& group, const Parameter& parameter) {
  const OBDATA declared = empty_value(s, group, parameter.type);
  if (value.is_array() && parameter.is_array()) return true;
  if (value.is_null()) {
    value = parameter.is_array() ? node_array(/*array=*/nullptr, parameter.type, declared.group) : declared;
    value.flags |= flag_null;
    return true;
  }
  if (value.is_class() && !value.is_array()) {
    if (parameter.is_array() || !declared.is_class()) return false;
    if (value.is_enumerated() != declared.is_enumerated()) return false;
    if (!value.is_object() || !value.object) return true;
    return ot_check_obinst_assign(s, value.object, class_handle(group.id, parameter.type));
  }
  Slot slot;
  slot.set(value);
  if (!convert_value(s, slot, parameter.type, parameter.is_array())) return false;
  value = take_result(s, slot);
  return true;
}

}  // namespace

CallInfo::CallInfo(Context& context, const ExtensionRoutine& routine)
    : context_(context), routine_(routine), list_(context.new_list(ValueList::incoming)),
      parameters_(routine.group->types.arguments.at(routine.prototype->parameters,
                                                    routine.prototype->parameter_count() * sizeof(Parameter))) {
  const uint16_t type = routine.prototype->return_type;
  // For these numbers, empty_value() would answer the same, but it costs a call.
  if (is_numeric(type) && type != type_decimal) list_.result.own = node_empty(type);
  else list_.result.own = empty_value(context.s, *routine.group, type);
  args = &list_;
  result = &list_.result;
  if (type >= first_class_type) resultClass = Context::handle(class_place(context.s, routine.group, type));
}

// If the routine declares no parameter for the argument, the argument keeps its type.
bool CallInfo::add(const OBDATA& argument) {
  const int index = int(list_.values().size());
  const bool declared = parameters_ && index < routine_.prototype->parameter_count();
  Parameter parameter;  // without a declaration, its type stays void, which no argument has
  if (declared) std::memcpy(static_cast<void*>(&parameter), parameters_ + index * sizeof parameter, sizeof parameter);
  // Most arguments are numbers of the declared type that are passed by value. They are added as they are.
  const bool wants_single_value = !parameter.bits;                      // no array, and not by reference
  const bool is_unmarked = !(argument.flags & (mode_mask | flag_any));  // as a reference, as readonly, or as an `any`
  const bool lies_elsewhere = ot_type_loc(argument);                    // as texts, objects and arrays do
  const bool is_plain = wants_single_value && argument.type == parameter.type && is_unmarked && !lies_elsewhere;
  if (is_plain) {
    list_.add().own = make_node(argument.u, argument.flags, argument.type, argument.group);
    return true;
  }
  if (declared) parameter = get_parameter(*routine_.group, *routine_.prototype, index);  // the same, but checked
  return add_converted(argument, parameter, declared);
}

// Adds an argument that isn't a plain number: a reference, text, object or array, or a value of another type than the
// declared one.
bool CallInfo::add_converted(const OBDATA& argument, const Parameter& parameter, bool declared) {
  ObThis* const s = context_.s;
  Value& value = list_.add();
  value.own = node_null(type_any);
  const bool wants_reference = parameter.mode() == Parameter::by_reference;
  if (declared && wants_reference != argument.is_reference()) {
    rt_error(s, err_reference_argument);
    return false;
  }
  if (argument.is_reference()) {
    value.ref = argument.ref;
    value.by_reference = true;
    return true;
  }
  value.readonly = parameter.mode() == Parameter::readonly;

  OBDATA node = node_borrowed(argument);
  node.flags &= uint16_t(~(flag_any | mode_mask));
  const bool as_declared = node.type == parameter.type && !node.is_class() && node.is_array() == parameter.is_array();
  const bool must_convert = declared && !as_declared && parameter.type != type_any;
  if (must_convert && !convert(s, node, *routine_.group, parameter)) {
    if (!s->engine.pending_exception)
      rt_error(s, err_bad_arguments, prototype_name(*routine_.group, *routine_.prototype));
    return false;
  }

  // The caller's array is lent to a readonly parameter. Any other value that isn't a number is copied.
  const bool is_lent = value.readonly && node.is_array();
  if (!ot_type_loc(node) || is_lent) {
    value.own = node;
    return true;
  }
  if (brings_structure(node) && !value.readonly) node.object = ob_copy_rtinst(s, node.object);
  value.take(node);  // copies what belongs to the caller
  return true;
}

bool CallInfo::is_complete() {
  if (int(list_.values().size()) >= routine_.prototype->parameter_count()) return true;
  rt_error(context_.s, err_argument_count);
  return false;
}

// What stays in the list is freed at the end of the call.
void CallInfo::take_result(Slot& slot) {
  OBDATA& own = list_.result.own;
  const uint16_t type = routine_.prototype->return_type;
  if (type == type_void) {
    slot.node = make_node(0, flag_in_use, type_void);
    return;
  }
  if (!ot_type_loc(own)) {
    slot.node = make_node(own.u, own.flags & ~flag_any, own.type, own.group);
    return;
  }
  if (own.is_object() && !own.is_null()) ot_init_var_node(context_.s, own);  // makes a structure that nobody has set
  OBDATA value = own;
  value.flags &= uint16_t(~flag_any);
  if (value.is_object() && value.object) {
    value.object->stacked = true;  // only the slot will have it
    ob_clear_instance_ref_no_del(context_.s, &own);
  }
  slot.set(value);
  // The slot has a copy of a decimal. Anything else now belongs to the slot alone, so the list must not free it.
  const bool is_copied = value.type == type_decimal && !value.is_array();
  if (!is_copied) own.u = 0;
}

namespace {

// The slots in which every class has its events `create` and `destroy`.
constexpr uint16_t create_slot = 0;
constexpr uint16_t destroy_slot = 1;

void report(Context& context, ErrorNumber failure, const NativeCall& call, const ExtensionRoutine& routine) {
  report(context.s, failure, call, routine.group->types.names.text(routine.prototype->library),
         type_name(*routine.group, *routine.type), prototype_name(*routine.group, *routine.prototype));
}

// ---- The life of an object

// Runs an event of the object: the script that `type` has for it or, without `type`, that of the object's own class.
// Nothing runs if an earlier event has destroyed the object or thrown an exception.
void run_event(ObThis* s, OB_RUNTIME_CLASS* type, const KeptValue& object, uint16_t slot) {
  if (!object.value.object || s->engine.pending_exception) return;
  OBDATA unused;
  OB_RUNTIME_CLASS* const asked = type ? type : object.value.object->getClassInfo();
  asked->invokeStatic(s, object.value.object, slot, {}, unused);
  if (!unused.is_object()) ot_free_out_node(s, unused);  // a result doesn't hold its object, so there is none to let go
}

// Each class runs its ancestor's `create` and `destroy`. But only the topmost of these classes may run the scripts of
// `constructor` and `destructor`. Its symbols have a mark for that.
bool runs_life_event(const ExtensionRoutine& routine) {
  const std::vector<LookupEntry>& symbols = routine.type->modules.entries;
  const uint32_t symbol = routine.prototype->module;  // its number in `symbols`, by which the module knows the method
  return symbol < symbols.size() && symbols[symbol].attributes & symbol_runs_life_event;
}

// Has the module make its native object for the script's object, the instance, and ties the two together.
void create_native(Context& context, const ExtensionRoutine& routine, OB_OBJECT_BASE& object) {
  Context::ModuleInUse* const used = module_of(context, routine);
  if (!used) return;
  if (!introduce_session(context, *used, routine.group->types.names.text(routine.prototype->library))) return;
  destroy_orphans(context);
  OBExtensionModule& module = *used->module;
  const bool visual = object_is_a(context.s, &object, class_handle(no_group, ids::type::userobject));
  const ModuleText name(type_name(*routine.group, *routine.type), module.wide);
  KXObject* const self = context.handle(&object);  // the instance, as the module knows it
  IKX_Object* made = nullptr;
  int32_t status = KXR_INVOKE_FAILED;
  NativeCall call(context, module.wide, routine.group);
  const bool returned = call.run([&] {
    if (!visual && module.create_non_visual) status = module.create_non_visual(call.session(), self, name, &made);
    if (visual && module.create_visual)
      status = module.create_visual(call.session(), self, name, reinterpret_cast<IKX_VisualObject**>(&made));
  });
  const bool exists = returned && status >= 0 && made;
  // The module may have run a script that has destroyed the instance.
  Handles::Entry* const entry = context.handles.find(token(self));
  const bool has_owner = entry && entry->watcher.object;
  if (exists && has_owner) {
    entry->native = {made, &module};
    object.underlying = Handles::number_of(token(self));  // context.native() finds the native object by this
  } else if (exists) {
    call.run([made] { made->Destroy(); });
  }
  // A module that makes no object may have thrown an exception that says why.
  const bool has_explained = exists || context.s->engine.pending_exception;
  if (!returned || !call.mistake.empty() || !has_explained) report(context, err_extension_creation, call, routine);
}

void destroy_native(Context& context, const ExtensionRoutine& routine, NativeObject& native) {
  if (native.calls) {
    native.doomed = true;
    return;
  }
  const NativeObject last = std::exchange(native, {});
  NativeCall call(context, last.module->wide, routine.group);
  const bool returned = call.run([&] { last.object->Destroy(); });
  if (!returned) report(context, err_extension_destruction, call, routine);
}

// Runs `create` or `destroy`. Scripts of the instance can call its native object at any time. So the native object is
// made before any of these scripts run, and destroyed after all of them.
void run_life_event(Context& context, const ExtensionRoutine& routine, OB_OBJECT_BASE& object) {
  namespace event = ids::nonvisualobject::event;
  const KeptValue kept(context.s, &object);
  OB_RUNTIME_CLASS* const ancestor = routine.type->runtime->parent;
  if (routine.prototype->slot == create_slot) {
    if (!context.native(&object)) create_native(context, routine, object);
    run_event(context.s, ancestor, kept, create_slot);
    if (runs_life_event(routine)) run_event(context.s, /*type=*/nullptr, kept, event::constructor);
    return;
  }
  const bool has_run = !object.has_to_hear_of_end();  // when many objects end, their destructors run before
  if (runs_life_event(routine) && !has_run) run_event(context.s, /*type=*/nullptr, kept, event::destructor);
  run_event(context.s, ancestor, kept, destroy_slot);
  if (!kept.value.object) return;
  NativeObject* const native = context.native(&object);
  if (native) destroy_native(context, routine, *native);
}

// ---- Methods and functions

bool call_routine(Context& context, const ExtensionRoutine& routine, OB_OBJECT_BASE* object, std::span<Slot> arguments,
                  Slot& result) {
  NativeObject* const native = object ? context.native(object) : nullptr;
  const OBExtensionModule* module = nullptr;
  if (native) {
    module = native->module;
  } else {
    const Context::ModuleInUse* const used = module_of(context, routine);
    if (!used) return false;
    module = used->module.get();
  }
  CallInfo info(context, routine);
  for (const Slot& argument : arguments)
    if (!info.add(argument.node)) return false;
  if (!info.is_complete()) return false;

  int32_t status = KXR_INVOKE_FAILED;
  const bool is_global = routine.type->header.ancestor == ids::type::function_object;
  NativeCall call(context, module->wide, routine.group);
  if (native) {
    KXObject* const self = as<KXObject>(context.handles.at(object->underlying)->token);
    ++native->calls;
    call.run([&] { status = native->object->Invoke(call.session(), self, routine.prototype->module, &info); });
    if (!end_call(context, *native)) report(context, err_extension_destruction, call, routine);
  } else if (is_global && module->invoke_global) {
    const ModuleText name(prototype_name(*routine.group, *routine.prototype), module->wide);
    call.run([&] { status = module->invoke_global(call.session(), name, &info); });
  }
  if (status || !call.mistake.empty()) report(context, err_extension_method, call, routine);
  call.release();  // ends the module's references to objects, while the result still holds its own
  info.take_result(result);
  return !context.s->engine.halt_flag();
}

// The event `create` of the class itself or its nearest ancestor that belongs to an extension; empty when there is no
// such class.
PrototypePlace find_extension_create(ObThis* s, ClassPlace type) {
  while (type.is_object()) {
    const PrototypePlace create = ob_type_vtable_module_srch(s, type, create_slot);
    if (create && create.prototype->kind() == OB_PROTOTYPE::extension) return create;
    type = ob_get_parent_class(s, type);
  }
  return {};
}

}  // namespace

extern "C" bool kx_call_extension(ObThis* s, const ExtensionRoutine& routine, OB_OBJECT_BASE* object,
                                  std::span<Slot> arguments, Slot& result) {
  Context& context = state_of<Context>(s);
  const bool is_life_event = routine.prototype->slot <= destroy_slot && routine.prototype->is_event();
  if (!is_life_event) return call_routine(context, routine, object, arguments, result);
  if (object && !object->isNonLocal()) run_life_event(context, routine, *object);
  result.node = make_node(0, flag_in_use, type_void);
  return true;
}

}  // namespace kx::extension

using namespace kx;
using namespace kx::extension;

// Hosts call this function, by this name, for a picture of a visual class of which there is no object. The class's
// module draws it.
int32_t DrawZorvObject(KXSession* session, IKX_Canvas* canvas, intptr_t x, intptr_t y, intptr_t width, intptr_t height,
                       KXGroup* handle, uint16_t class_id, intptr_t name, intptr_t tag, intptr_t back_color,
                       intptr_t enabled, intptr_t visible, intptr_t border) {
  if (!session || !session->GetSystemGroup()) return 0;  // the session has ended
  Context& context = context_of(session);
  context.s->last_error = 0;
  OB_GROUP_DATA* const group = context.group(handle);
  const ClassPlace type = group ? class_place(context.s, group, class_id) : ClassPlace();
  const PrototypePlace create = find_extension_create(context.s, type);
  if (!create) return 0;
  const Context::ModuleInUse* const used =
      module_of(context, {create.owner.group, create.owner.entry, create.prototype});
  if (!used || !used->module->draw) return 0;
  const KXDrawItem item{x, y, width, height, name, tag, enabled != 0, visible != 0, border, back_color};
  const ModuleText class_name(create.owner.name(), used->module->wide);
  int32_t answer = 0;
  NativeCall(context, used->module->wide, nullptr).run([&] { answer = used->module->draw(canvas, class_name, &item); });
  return answer;
}
