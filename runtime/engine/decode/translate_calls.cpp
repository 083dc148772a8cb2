// From p-code to the loop's instructions: calls, their results, and creating objects.
//
// Shortcuts that a debugger or trace would miss are only taken in lean code, which runs while nobody watches.
#include <algorithm>
#include <cstring>

#include "runtime/classes/classes.h"
#include "runtime/engine/calls/from_scripts.h"
#include "runtime/engine/decode/decode.h"
#include "runtime/engine/rebind.h"
#include "runtime/typedef/ids/fluxobject.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

// A record among the constants, such as a CallRef.
template <class T>
T read_record(const ConstPool& pool, uint32_t reference) {
  const uint8_t* data = pool.at(reference, sizeof(T));
  if (!data) throw BadCode("a reference lies outside its pool");
  T record;
  std::memcpy(&record, data, sizeof record);
  return record;
}

// Whether a function or event of an object is called, and not, say, a global function.
bool calls_object(const uint16_t* op) { return opcode_info(op[0])->is(OpFact::calls_object); }

}  // namespace

// The signature of a call with the topmost operands as its arguments. If the type of an argument is unknown, the answer
// is a number that no routine has as its signature, so that the run compares the arguments themselves.
uint16_t Decoder::signature(size_t arguments) const {
  const uint16_t no_match = uint16_t(std::min<size_t>(arguments, most_counted) << 12 | unknown_types);
  std::vector<uint16_t> types;
  for (size_t i = stack_.size() - arguments; i < stack_.size(); ++i) {
    const Operand& argument = stack_[i];
    if (argument.kind == 'v' && argument.type == unknown_type) return no_match;
    types.push_back(argument.kind == 'r' ? uint16_t(known_reference) : argument.type);
  }
  const uint16_t number = signature_number(types);
  // There are only so many numbers for signatures.
  const bool has_number = (number & unknown_types) != unnumbered_types;
  return has_number ? number : no_match;
}

int32_t Decoder::link(const Link& to) {
  const uint32_t number = link_number(session_, to);
  // Code for those who watch has the same links, and is made while others may run the routine.
  if (kind_ == Decoding::lean) routine_.links_end = std::max(routine_.links_end, number + 1);
  return int32_t(number);
}

// Before a call, each value that stays on the stack is made safe: it may belong to a variable that the called routine
// changes, so KEEP gives the operand a value of its own. Operands from `end` on don't stay.
//
// The first `holders` operands also hold their objects. These are the ones below a script that is called directly:
// while it runs, the caller's frame isn't searched for objects that are still needed. During other calls it is.
void Decoder::keep_operands(size_t holders, size_t end) {
  held_.clear();
  for (size_t i = 0; i < std::min(end, stack_.size()); ++i) {
    Operand& operand = stack_[i];
    if (operand.steady) continue;
    const bool is_field = operand.where == Operand::field;
    const bool in_temporary = operand.kind == 'v' && operand.where == Operand::temporary;
    const bool points_elsewhere = in_temporary && !held_in_node(operand.type) && !operand.self_contained;
    const bool may_be_object = points_elsewhere && (operand.type == known_object || operand.type == unknown_type);
    const bool holds = i < holders && (is_field || may_be_object);
    const bool may_change = points_elsewhere && operand.changeable && operand.type != known_object;
    const bool is_item_place = operand.kind == 'i';
    if (!is_item_place && !may_change && !holds) continue;
    emit(ins_KEEP, offset(operand.slot), holds);
    if (is_field) operand.of_last = true;  // after the call, nobody else may have the field's object
    else operand.may_own = true;
    if (holds) held_.push_back(operand.slot);
  }
}

// After a call, before an argument goes that may be all that still keeps the object which has been returned.
void Decoder::keep_result() {
  const bool is_kept = !held_.empty() && held_.back() == result_slot_;
  if (result_call_ < 0 || is_kept) return;
  emit(ins_KEEP, offset(result_slot_), /*b=*/true);
  held_.push_back(result_slot_);
}

// When the arguments have gone, too: the operands and the result let go of the objects that they were made to hold.
void Decoder::release_operands() {
  for (uint16_t slot : held_) emit(ins_RELEASE, offset(slot));
  held_.clear();
}

// Most events that `triggerevent` runs can be called by name like a function, which the first instruction here does.
// The next instructions make the answer of `triggerevent` and skip the usual call, which follows. For any other event,
// the first instruction goes on at that usual call; enter_event in calls/by_name.cpp knows how far away that is.
void Decoder::trigger_event(uint16_t first, uint16_t object) {
  constexpr int32_t script_has_run = 1;   // what triggerevent answers
  constexpr int32_t over_usual_call = 2;  // the jump itself, and the call
  emit(ins_CALL_NAMED, offset(first), offset(object), int32_t(pc_));
  emit(ins_DROP, offset(first), /*object_dies=*/1);  // the event's own result
  emit(ins_LOAD, offset(first), type_integer, script_has_run);
  emit(ins_JUMP, 0, 0, over_usual_call);
}

// The usual call follows, for natives without a quick form. The answer is where the quick call stands in the code;
// nothing when the function can't have such a form.
std::optional<uint32_t> Decoder::call_quickly(const CallRef& call, std::u16string_view function, size_t object) {
  QuickPlaces places;
  const size_t count = stack_.size() - 1 - object;
  if (kind_ != Decoding::lean || call.type != no_class) return {};
  if (count > places.most || !may_be_quick(function)) return {};
  for (size_t i = object + 1; i < stack_.size(); ++i) {
    const uint16_t type = stack_[i].type;
    const bool fits = type < first_class_type || type == known_enumerated || type == unknown_type;
    if (stack_[i].kind != 'v' || !fits) return {};
  }
  places.object = offset(object_slot(object));
  places.result = offset(own_slot(object));
  for (size_t i = object + 1; i < stack_.size(); ++i) {
    if (stack_[i].list) protect_operand(i);  // this number stands for a list that isn't made yet: see defer_list
    if (!stays(stack_[i])) places.ending |= uint16_t(1 << places.count);  // the call has to release it
    places.arguments[places.count] = offset(slot_of(i));
    ++places.count;
  }
  const uint32_t at = emit(ins_CALL_QUICK, places.result, call.slot, places.object, 0);
  emit_number(0);  // room for the places
  std::memcpy(static_cast<void*>(&code_.code.back()), &places, sizeof places);
  return at;
}

// `store.object.price[row]` passes a list of subscripts. Quick forms of natives take a single one as it is, and only
// the usual call needs the list: so it isn't made yet. False: this list has to be made now.
bool Decoder::defer_list(const uint16_t* op) {
  // The operands of `op` are the type of the items, and as the third one their number.
  const bool is_single_long = op[1] == type_long && op[3] == 1 && top().type == type_long;
  if (kind_ != Decoding::lean || !is_single_long) return false;
  const uint16_t* const call = taker_of(op, stack_.size(), stack_.size() - 1);  // what takes the list from the stack
  if (!call || !calls_object(call)) return false;
  const uint16_t how = call[4];  // posted, by name ...
  if (how) return false;
  const ConstPool& constants = pool(operand32(call));
  const CallRef function = read_record<CallRef>(constants, operand32(call));
  if (function.name == no_offset || !may_be_quick(constants.text(function.name))) return false;
  top().list = op;
  return true;
}

void Decoder::build_list(const uint16_t* op) {
  if (!defer_list(op)) general(op);
}

void Decoder::call_event(const uint16_t* op) {
  general(op);
  after_general_call(stack_.size() - op[2]);
}

// The operands of `op` are the constant with the function's record (two words), the number of arguments, and how it is
// called.
void Decoder::call_object(const uint16_t* op) {
  const size_t arguments = op[3];
  const size_t object = stack_.size() - 1 - arguments;
  if (op[4] & call_posted) {
    general(op);
    return after_general_call(object);
  }
  if (op[4] & call_by_name) return call_named(object);
  const ConstPool& constants = pool(operand32(op));
  const CallRef call = read_record<CallRef>(constants, operand32(op));
  for (size_t i = 0; i < object; ++i) protect_operand(i);  // these operands aren't part of the call
  const std::u16string_view name = call.name == no_offset ? u"" : constants.text(call.name);
  const std::optional<uint32_t> quick = call_quickly(call, name, object);

  protect(object);
  flush(object + 1);  // makes packages of fields that are passed by reference, and lists that were put off
  const uint16_t sig = signature(arguments);
  const uint16_t target = object_slot(object);
  const uint16_t first = own_slot(object);
  keep_operands(object);
  const bool any_class = call.type == no_class;  // the routine is looked for in the object's own class
  const bool triggers = any_class && arguments == 1 && call.slot == ids::fluxobject::function::triggerevent;
  if (triggers && kind_ == Decoding::lean) trigger_event(first, target);
  if (any_class) {
    const bool is_own_object = target == 0;  // slot 0 has the object whose script runs
    emit(is_own_object ? ins_CALL_OWN : ins_CALL, offset(first), call.slot, sig, offset(target));
  } else {
    emit(ins_CALL_CLASS, offset(first), call.slot, sig, offset(target));
    emit_number(link({Link::object_class, group()->id, call.type}));
  }
  result_call_ = int32_t(code_.code.size() - 1);  // will be marked if the result is then read as a number
  if (quick) quick_calls_.push_back({*quick, uint32_t(result_call_)});
  after_call(first, unknown_type);
}

// Whether the place that is pushed here goes to a call by name. For other calls, a variable that is passed by reference
// gets a package. But whether a routine that is called by name wants a reference is only known when the call runs, so
// such a call gets the plain place.
bool Decoder::is_for_named_call(const uint16_t* push) const {
  const uint16_t* taker = taker_of(push, stack_.size() + 1, stack_.size());
  if (!taker || !calls_object(taker)) return false;
  const bool posted = taker[4] & call_posted;
  return taker[4] & call_by_name && !posted;
}

// Turns a field on the stack into its place, which can be used since nothing runs before the call. It stays a field,
// and gets a package later, if only a package would keep its object alive or tell a live control of the change.
void Decoder::take_place(size_t i) {
  Operand& field = stack_[i];
  if (field.where != Operand::field || !field.steady || field.notify) return;
  field_ = field.reference;  // emit() notes with the instruction which field it works on
  emit(ins_FIELD_PLACE, offset(own_slot(i)), offset(field.slot), uint32_t(field.value), 0);
  field.slot = own_slot(i);
  field.where = Operand::temporary;
}

void Decoder::push_place(const uint16_t* op) {
  if (!is_for_named_call(op)) return general(op);
  if (op[1] >= frame_.variable_slot.size()) throw BadCode("a variable that doesn't exist");
  emit(ins_PLACE, offset(next_slot()), offset(frame_.variable_slot[op[1]]));
  push_fixed_result(unknown_type);
  top().kind = 'r';
}

// A call whose routine is found by name when the code runs. The routine's parameters aren't known before, so all
// arguments lie in their slots, and afterwards their types are unknown.
void Decoder::call_named(size_t object) {
  for (size_t i = 0; i < stack_.size(); ++i) {
    if (i > object) take_place(i);
    protect_operand(i);
  }
  flush(object);
  keep_operands(object);
  const uint16_t first = own_slot(object);
  result_call_ = int32_t(emit(ins_CALL_NAMED, offset(first), 0, int32_t(pc_)));
  for (size_t i = object; i < stack_.size(); ++i) {
    stack_[i].kind = 'v';
    stack_[i].type = unknown_type;
    stack_[i].may_own = true;
  }
  after_call(first, unknown_type);
}

void Decoder::after_general_call(size_t first) {
  for (size_t i = first; i < stack_.size(); ++i) stack_[i].where = Operand::released;
  result_slot_ = own_slot(first);
  result_type_ = unknown_type;
}

void Decoder::after_call(uint16_t result_slot, uint16_t type) {
  result_slot_ = result_slot;
  result_type_ = type;
}

// The result of the last call takes the place of the `drop` topmost operands, which the call has done with.
void Decoder::take_result(size_t drop) {
  // What was only lent to the call, and not freed by the code, ends here.
  for (size_t i = 0; i < drop; ++i) {
    const Operand& lent = top(i);
    const bool ends = lent.where == Operand::temporary && lent.may_own;
    if (!ends || lent.slot == result_slot_) continue;
    keep_result();
    emit(ins_DROP, offset(lent.slot));
  }
  release_operands();
  const bool has_quick_form = !quick_calls_.empty() && int64_t(quick_calls_.back().call) == result_call_;
  if (has_quick_form) {  // which has released its arguments itself, and skips all this
    const uint32_t at = quick_calls_.back().at;
    code_.code[at].c1 = uint16_t(code_.code.size() - at);
  }
  pop(drop);
  const uint16_t own = next_slot();
  if (result_slot_ != own) emit(ins_MOVE_OUT, offset(own), offset(result_slot_));
  // If an instruction calculated the result, it can still write that elsewhere.
  const int64_t calculated = movable_;
  push_fixed_result(result_type_);
  movable_ = calculated;
  top().self_contained =
      last_number_function() && result_type_ == type_decimal;  // lies in its slot: nothing to release
  top().may_own = result_type_ == unknown_type;
  top().checker = result_call_;
  result_call_ = -1;
}

// An argument that was only lent ends here, unless the call has taken it or it owns nothing.
void Decoder::free_argument(const uint16_t* op) {
  Operand& argument = top(op[1] - 1);  // the operand of `op` counts from the top, which is 1
  if (argument.where == Operand::released) return;
  const bool is_number = argument.kind == 'v' && held_in_node(argument.type);
  if (argument.where == Operand::temporary) {
    if (is_number) return;
    keep_result();
    emit(argument.kind == 'r' ? ins_FREE_REF : ins_DROP, offset(argument.slot));
  }
  argument.where = Operand::released;
}

// A global function: a built-in one, or one of the application. The operands of `op` are the function's number, the
// number of arguments, and how it is called; its class lies on top of the stack.
void Decoder::call_function(const uint16_t* op) {
  const Operand function = top();
  if (function.where != Operand::function) throw BadCode("a call without its function's class");
  if (op[3] & call_posted) {
    const size_t first = stack_.size() - 1 - op[2];
    general(op);
    return after_general_call(first);
  }
  pop();
  const uint32_t function_class = uint32_t(function.value) >> 16;
  if (function_class == ids::type::systemfunctions) call_native(op);
  else call_global(op, uint32_t(function.value));
}

// Built-in functions read their arguments where they lie; the call releases them.
void Decoder::call_native(const uint16_t* op) {
  const size_t arguments = op[2];
  const size_t begin = stack_.size() - arguments;
  const BuiltIn function = find_built_in(session_, ids::type::systemfunctions, op[1]);
  const bool lean = kind_ == Decoding::lean;

  // Rounding to a known number of places is an instruction.
  if (lean && arguments == 2 && top().where == Operand::number) {
    const int places = top().value;
    const NumberComputation rounding = rounding_of(function.name, places);
    if (rounding.function) {
      pop();
      compute_number(rounding, begin, 1, places);
      after_call(top().slot, rounding.result);
      // The code after a call drops all its arguments, so there have to be two.
      top().where = Operand::released;
      push(top());
      return;
    }
  }

  // The call of a function that only computes becomes an instruction, too.
  const uint16_t first_type = arguments ? top(arguments - 1).type : uint16_t(0);
  const ValueComputation known = value_computation_of(function.name, uint32_t(arguments), first_type);
  if (known.function && lean) {
    const uint16_t result = own_slot(begin);
    emit_value_computation(known, begin);
    for (size_t i = begin; i < stack_.size(); ++i) stack_[i].where = Operand::released;
    return after_call(result, known.result);
  }

  protect();
  flush(begin);
  const uint16_t first = own_slot(begin);
  keep_operands();
  check_arguments(function, begin);
  emit(ins_CALL_NATIVE, offset(first), uint32_t(arguments), op[1]);
  emit_pointer(reinterpret_cast<const void*>(function.address));
  // The run makes sure that the result has this type.
  if (function.known_type != unknown_type) code_.code.back().a = function.known_type;
  for (size_t i = begin; i < stack_.size(); ++i) stack_[i].where = Operand::released;
  after_call(first, function.return_type ? function.known_type : unknown_type);
}

// The arguments of a built-in function, from operand `begin` on, must have the types that it declares. Where an
// argument's type isn't known, the run looks.
void Decoder::check_arguments(const BuiltIn& function, size_t begin) {
  size_t i = begin;
  for (const Parameter& parameter : function.parameters) {
    const bool by_reference = parameter.mode() == Parameter::by_reference;
    if (i == stack_.size() || (stack_[i].kind == 'r') != by_reference)
      throw BadCode("a built-in function gets other arguments");
    const Operand& argument = stack_[i];
    ++i;
    if (parameter.type == type_any) continue;
    const bool both_numbers = is_numeric(argument.type) && is_numeric(parameter.type);
    const bool same = parameter.type < type_code_count && (argument.type == parameter.type || both_numbers);
    const bool known = same && argument.kind == 'v' && !parameter.is_array();
    if (!known) emit(ins_CHECK_ARGUMENT, offset(argument.slot), parameter.type, parameter.is_array());
  }
}

// A global function of the application. No object lies below its arguments, so these are moved one slot up: the routine
// needs a slot 0.
void Decoder::call_global(const uint16_t* op, uint32_t function) {
  const size_t arguments = op[2];
  const size_t begin = stack_.size() - arguments;
  for (size_t i = 0; i < begin; ++i) protect_operand(i);
  const uint16_t sig = signature(arguments);
  const uint16_t first = own_slot(begin);
  for (size_t i = stack_.size(); i-- > begin;) {  // from the top, as each moves to where the next one was
    Operand& argument = stack_[i];
    const uint16_t to = uint16_t(own_slot(i) + 1);
    if (just_made(argument)) {
      send_last_to(to);
      movable_ = -1;
    } else if (argument.where == Operand::temporary && !argument.narrow) {
      emit(ins_MOVE_OUT, offset(to), offset(argument.slot));
    } else {
      move_to(i, to);  // which also makes the expected long of a `narrow` integer
    }
    argument.where = Operand::temporary;
    argument.narrow = false;
    argument.slot = to;
  }
  keep_operands(begin);
  const Link target{.kind = Link::function,
                    .group = routine_.group->id,
                    .number = uint16_t(function),
                    .slot = op[1],
                    .type = routine_.class_id};
  result_call_ = int32_t(emit(ins_CALL_GLOBAL, offset(first), sig, link(target)));
  after_call(first, unknown_type);
}

void Decoder::create(const uint16_t* op) {
  struct ClassRef {
    uint32_t name;
    uint16_t type;
  };
  constexpr uint32_t stored_size = 6;  // without what a compiler puts after the last field
  const uint32_t reference = operand32(op);
  const uint8_t* data = pool(reference).at(reference, stored_size);
  if (!data) throw BadCode("a class reference lies outside its pool");
  uint16_t type;
  std::memcpy(&type, data + offsetof(ClassRef, type), sizeof type);
  protect();
  keep_operands();
  const uint16_t* next = next_op(op);
  const bool is_assigned = next && next[0] == SM_ASSIGN_OBINST;
  const bool goes_into_variable = is_assigned && !stack_.empty() && top().where == Operand::variable;
  emit(ins_CREATE, offset(next_slot()), /*stays_in_temporary=*/!goes_into_variable,
       link({Link::object_class, group()->id, type}));
  push_fixed_result(known_object);
}

}  // namespace kx
