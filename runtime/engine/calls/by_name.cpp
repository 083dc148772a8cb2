// In the p-code, `op` is the call instruction. op[1] and op[2] are the place of a constant that names the function,
// op[3] is the number of arguments, and op[4] says how the call is made: see call_by_name in rebind.h.
#include "runtime/engine/calls/by_name.h"

#include <algorithm>
#include <cstring>

#include "platform/text/text.h"
#include "runtime/classes/classes.h"
#include "runtime/engine/calls/from_runtime.h"
#include "runtime/engine/decode/known_type.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/rebind.h"
#include "runtime/engine/references.h"
#include "runtime/engine/slow.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/events.h"
#include "runtime/typedef/binding.h"
#include "runtime/typedef/ids/fluxobject.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// Where a table keeps what has that hash. The table is made again when it is empty, since loading groups empties it.
template <class Known>
Known& place_in(std::vector<Known>& all, size_t size, size_t hash) {
  if (all.empty()) all.resize(size);
  return all[hash % size];
}

// The value that is passed: the argument itself, or what lies at its place or behind its package. Null for what only
// the usual way can look up, or has to complain about.
const OBDATA* value_of(const OBDATA& argument) {
  if (argument.mark == mark_place) return argument.place;
  if (!argument.is_reference()) return &argument;
  const RefPackage* ref = argument.ref;
  if (ref && ref->kind == RefPackage::a_node) return ref->target.place;
  if (!ref || ref->kind != RefPackage::a_field || !ref->target.object) return nullptr;
  OB_OBJECT_BASE& object = *ref->target.object;
  if (object.isNonLocal()) return nullptr;
  return object.getFieldRef(ref->field);
}

// What the choice among routines of one name, and the check of the argument, depend on.
KnownCall::Argument describe(const OBDATA& value) {
  constexpr uint64_t flags = flag_enumerated | flag_autoinstantiate | flag_array;
  constexpr uint64_t type_and_group = 0xFFFFFFFF0000;
  uint64_t kind;  // the node's flags, type and group, which lie one after the other
  std::memcpy(&kind, &value.flags, sizeof kind);
  const SessionClass* object_type = nullptr;
  if (value.is_object() && value.object) object_type = value.object->type;
  return {object_type, kind & (flags | type_and_group)};
}

bool is_same_call(const KnownCall& known, const uint16_t* op, const OB_OBJECT_BASE& object,
                  std::span<const Slot> arguments) {
  if (known.op != op || known.type != object.type) return false;
  for (size_t i = 0; i < arguments.size(); ++i) {
    const OBDATA* value = value_of(arguments[i].node);
    if (!value || known.arguments[i] != describe(*value)) return false;
  }
  return true;
}

// Whether the parameter, as it is declared, takes the value without a conversion.
bool is_taken_as_it_is(ObThis* s, const OB_GROUP_DATA& group, const Parameter& declared, const OBDATA& value) {
  if (declared.mode() == Parameter::by_reference || declared.mode() == Parameter::open_list) return false;
  if (value.is_array() || declared.is_array() || value.type == type_any) return false;
  if (declared.type < first_class_type) return declared.type == type_any || declared.type == value.type;
  const OB_CLASS_HNDL wanted = class_handle(group.id, declared.type);
  if (ot_check_types(s, DeclaredType(declared.type, group.id), DeclaredType(value)) != 0) return false;
  if (!value.is_object() || !value.object) return true;
  return object_is_a(s, value.object, wanted);
}

// Sets `fits` of the routine, if arguments such as these can lie where it finds its parameters. That is only known when
// the first call has decoded the routine, and then holds for all arguments of the same types.
template <class Argument>
void check_fit(KnownRoutine& routine, uint32_t count, Argument&& argument) {
  const CallTarget& target = *routine.target;
  const bool is_decoded = target.sig.load(std::memory_order_acquire);
  if (!is_decoded || target.parameters != count) return;
  uint8_t any = 0;
  for (uint32_t k = 0; k < count; ++k) {
    OBDATA value = argument(k);
    // This also sets or clears the value's `flag_any`, as the parameter is declared.
    if (!fits_parameter(target.routine->frame.initial[k], value)) return;
    if (value.flags & flag_any) any |= uint8_t(1 << k);
  }
  routine.any = any;
  routine.fits = true;
}

// The routine of this call, if it is a script whose parameters take the arguments as they are; else null.
CallTarget* find_script_by_name(ObThis* s, const uint16_t* op, OB_OBJECT_BASE& object,
                                std::span<const Slot> arguments) {
  CallBinding binding;
  const uint32_t reference = op[1] | uint32_t(op[2]) << 16;
  const DecodedRoutine& here = *s->engine.frame->routine;
  const ConstPool& pool = here.pool_at(uint32_t(op - here.words), reference);
  const uint8_t* data = pool.at(reference, sizeof binding.call);
  if (!data) return nullptr;
  std::memcpy(&binding.call, data, sizeof binding.call);
  if (binding.call.type != no_class) return nullptr;  // the call asks for an ancestor's version
  std::vector<OBDATA> nodes;
  for (const Slot& a : arguments) nodes.push_back(node_borrowed(a.node));
  OB_RUNTIME_CLASS& type = *object.type->shared;
  PrototypePlace found;
  rtRoutineFindProto(s, type, op[4] & call_event, pool.text(binding.call.name), nodes, found);
  if (!found || !found.prototype->is_script()) return nullptr;
  if (found.prototype->parameter_count() != int(arguments.size())) return nullptr;
  for (size_t i = 0; i < arguments.size(); ++i) {
    const Parameter p = get_parameter(*found.owner.group, *found.prototype, int(i));
    if (!is_taken_as_it_is(s, *found.owner.group, p, *value_of(nodes[i]))) return nullptr;
  }
  if (bound_slot(s, type, found.slot).empty) return nullptr;  // machine code without this function
  return find_target(type, found.slot);
}

// The type with which the frame's routine declares a variable, which may hold a value of another type now.
uint16_t declared_type(const Frame& frame, const OBDATA& variable) {
  const std::vector<uint16_t>& slots = frame.routine->frame.variable_slot;
  const auto found = std::ranges::find(slots, reinterpret_cast<const Slot*>(&variable) - frame.base);
  const uint16_t type = frame.routine->source->locals.entries[size_t(found - slots.begin())].node.type;
  return type < first_class_type ? type : variable.type;  // a class goes by its number in the variable's own group
}

// Makes packages of the arguments that are places of variables or fields, since the routine may take these by
// reference.
void make_packages(ObThis* s, const Frame& caller, std::span<Slot> arguments) {
  for (Slot& argument : arguments) {
    if (argument.node.mark != mark_place) continue;
    OBDATA& place = *argument.node.place;
    // After the place of a field lie its object and its number: see put_field_place.
    auto* object = reinterpret_cast<OB_OBJECT_BASE*>(argument.payload.head);
    RefPackage* ref;
    if (object)
      ref = ot_build_field_refpak(s, object, uint32_t(argument.payload.tail), /*notify=*/false, /*in_slot=*/true);
    else ref = ot_build_simple_refpak(s, place, declared_type(caller, place));
    argument.node = node_reference(ref, ref->flags, ref->type, ref->group);
  }
}

// Finds the event, and makes the values that it gets without arguments. The answer has no routine when only the usual
// way can run the event.
KnownEvent describe_event(ObThis* s, const SessionClass& object_type, std::u16string_view name) {
  OB_RUNTIME_CLASS& type = *object_type.shared;
  KnownEvent event;
  event.type = &object_type;
  event.name = name;
  const PrototypePlace found = ob_get_event_token_id(s, {type.group, type.entry}, to_lower(name));
  if (!found || found.slot == no_entry || !found.prototype->is_script()) return event;
  if (ob_get_routid_from_vtable_id(*type.entry, found.slot) == no_entry) return event;  // it has no script
  if (bound_slot(s, type, found.slot).empty) return event;
  if (found.prototype->parameter_count() > int(event.arguments.size())) return event;
  for (; event.count < uint32_t(found.prototype->parameter_count()); ++event.count) {
    const Parameter declared = get_parameter(*found.owner.group, *found.prototype, int(event.count));
    const bool passes_value = declared.mode() == Parameter::by_value || declared.mode() == Parameter::readonly;
    if (!passes_value || declared.is_array() || declared.type >= first_class_type) return event;
    event.arguments[event.count] = node_null(declared.type);
  }
  event.routine.target = find_target(type, found.slot);
  return event;
}

// An argument that is a package, or the place of a variable, becomes the value that lies there. A package may be the
// last to hold the object of its field. Then that object ends here, and the value mustn't end with it.
void take_value(ObThis* s, Slot& argument) {
  const KeptValue kept(s, argument_value(s, argument.node));
  drop_temporary(s, argument);
  argument.set(kept.value);
  const bool lies_in_slot = is_single(kept.value, type_decimal);  // set() has copied it there
  if (lies_in_slot) ot_free_out_node(s, kept.value);
}

// All arguments become values, as a call by value wants them. Places are read first: releasing a package may run a
// script, which could change the variables in them. True when there was no package.
bool take_values(ObThis* s, std::span<Slot> arguments) {
  bool packages = false;
  for (Slot& argument : arguments) {
    if (argument.node.mark != mark_place) packages |= argument.node.is_reference();
    else if (!ot_type_loc(*argument.node.place)) copy_node(argument.node, *argument.node.place);  // a number
    else take_value(s, argument);
  }
  if (!packages) return true;
  for (Slot& argument : arguments) {
    if (argument.node.is_reference()) take_value(s, argument);
  }
  return false;
}

}  // namespace

// The search for a new routine may load groups, which empties the table, so the entry's place is asked for again
// afterwards.
KnownRoutine* find_named_routine(ObThis* s, const uint16_t* op, OB_OBJECT_BASE& object, std::span<Slot> arguments) {
  std::vector<KnownCall>& all = s->engine.calls->by_name;
  const size_t hash = uintptr_t(op) / 2 + uintptr_t(object.type) / 64;
  KnownCall& known = place_in(all, known_calls, hash);
  if (arguments.size() > known.arguments.size()) return nullptr;
  if (is_same_call(known, op, object, arguments)) {
    const auto value = [&](uint32_t k) { return *value_of(arguments[k].node); };
    if (!known.routine.fits) check_fit(known.routine, uint32_t(arguments.size()), value);
    return &known.routine;
  }
  KnownCall call;
  call.op = op;
  call.type = object.type;
  make_packages(s, *s->engine.frame, arguments);
  for (size_t i = 0; i < arguments.size(); ++i) {
    const OBDATA* value = value_of(arguments[i].node);
    if (!value) return nullptr;
    call.arguments[i] = describe(*value);
  }
  call.routine.target = find_script_by_name(s, op, object, arguments);
  if (!call.routine.target) return nullptr;
  KnownCall& entry = place_in(all, known_calls, hash);
  entry = call;
  return &entry.routine;
}

const KnownEvent* find_known_event(ObThis* s, OB_OBJECT_BASE& object, std::u16string_view name) {
  if (object.isNonLocal()) return nullptr;
  std::vector<KnownEvent>& all = s->engine.calls->events;
  const size_t hash = hash_spelling(name) + uintptr_t(object.type) / 64;
  KnownEvent* known = &place_in(all, known_events, hash);
  if (known->type != object.type || !same_spelling(known->name, name)) {
    KnownEvent event = describe_event(s, *object.type, name);
    known = &place_in(all, known_events, hash);
    *known = std::move(event);
  }
  if (!known->routine.target) return nullptr;
  if (!known->routine.fits) check_fit(known->routine, known->count, [&](uint32_t k) { return known->arguments[k]; });
  return known;
}

// Makes the frame of a routine whose arguments lie after slot 0. If they fit, nothing is left to do but to mark those
// whose parameter is declared as an any.
static CallResult enter_known(ObThis* s, const KnownRoutine& known, OB_OBJECT_BASE* object, Slot* slot0,
                              uint32_t count) {
  if (!known.fits) return rt_execute_routine(s, *known.target, object, slot0, count);
  for (uint32_t k = 0; k < count; ++k) {
    uint16_t& flags = slot0[1 + k].node.flags;
    const bool declared_any = known.any >> k & 1;
    flags = uint16_t(declared_any ? flags | flag_any : flags & ~flag_any);
  }
  return push_frame(s, *known.target->routine, object, slot0);
}

// `triggerevent`: runs the event like a function. After this instruction the decoder has put the instructions that
// make the answer of `triggerevent`, and then the usual call for all other cases (Decoder::trigger_event).
static const Ins* enter_event(ObThis* s, const Ins* call) {
  constexpr uint16_t trigger = ids::fluxobject::function::triggerevent;
  constexpr int usual_call = 4;  // so many instructions further
  const Frame& caller = *s->engine.frame;
  Slot* const slot0 = &slot_at(caller.base, call->a);
  OB_OBJECT_BASE* const object = slot_at(caller.base, call->b).node.object;
  const bool has_slot = object && !object->isNonLocal() && trigger < object->type->slots;
  const bool is_native = has_slot && object->type->targets[trigger].native == fnTriggerEvent;
  const bool must_look_up = s->engine.attention;  // for a debugger or trace, or since the run is to stop
  if (!is_native || must_look_up) return call + usual_call;
  const KnownEvent* event = event_to_call(s, *object, slot0[1].node);
  if (!event) return call + usual_call;
  const uint32_t count = event->count;
  drop_temporary(s, slot0[1]);  // the name of the event
  for (uint32_t k = 0; k < count; ++k) slot0[1 + k].node = event->arguments[k];
  s->engine.expr_stack_top = slot0 + 1 + count;
  const CallResult entered = enter_known(s, event->routine, object, slot0, count);
  return after_entering(s, call + 1, slot0, count, entered);
}

// Calls what is known for such an object and such arguments, or leaves the call to the instruction's handler.
const Ins* enter_named_call(ObThis* s, const Ins* call) {
  const Frame& caller = *s->engine.frame;
  const uint16_t* op = caller.routine->words + call->c;
  if (!(op[4] & call_by_name)) return enter_event(s, call);
  Slot* const slot0 = &slot_at(caller.base, call->a);
  const uint32_t count = op[3];
  const std::span arguments(slot0 + 1, count);
  s->engine.expr_stack_top = arguments.data() + arguments.size();
  const bool has_object = slot0->node.is_object() && !slot0->node.is_null();
  OB_OBJECT_BASE* const object = has_object ? slot0->node.object : nullptr;
  const bool must_look_up = s->engine.attention;  // as in enter_event
  const bool is_plain_call = object && !object->isNonLocal() && !must_look_up;
  const KnownRoutine* const found = is_plain_call ? find_named_routine(s, op, *object, arguments) : nullptr;
  if (found) {
    KnownRoutine known = *found;                         // another one may take its place in the table
    if (!take_values(s, arguments)) known.fits = false;  // a script may have run, and changed the arguments
    if (slot0->node.object != object) {                  // a script that ran meanwhile has destroyed it
      rt_error(s, err_null_object);
      return after_entering(s, call + 1, slot0, count, call_failed);
    }
    const CallResult entered = enter_known(s, known, object, slot0, count);
    return after_entering(s, call + 1, slot0, count, entered);
  }
  // The usual way.
  make_packages(s, caller, arguments);
  if (s->engine.pending_exception) return after_entering(s, call + 1, slot0, count, call_failed);
  const bool done = handlers[op[0]](s, arguments.data() + arguments.size(), op);
  if (!done) return look_up(s, call + 1, /*failed=*/true);  // goes on at a `catch`, or ends the run
  return after_entering(s, call + 1, slot0, count, call_done);
}

}  // namespace kx
