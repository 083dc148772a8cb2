// The frame of a routine in machine code, and the functions that such routines call where p-code has an instruction.
#include "platform/trace/levels.h"
#include "runtime/classes/classes.h"
#include "runtime/engine/code.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/binding.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

enum FrameSlot : uint32_t { own_object, last_result, first_local };

// The group whose routine begins; null when the session hasn't loaded it.
OB_GROUP_DATA* begin_in_group(ObThis* s, const GroupIndex& index) {
  s->last_error = 0;  // what an earlier lookup has left isn't the routine's error
  if (!s->machine_code) return nullptr;
  const std::vector<uint16_t>& map = s->machine_code->MachineCodeGroupMap;
  const uint32_t word = index.word.load(std::memory_order_relaxed);
  if (word >= map.size()) return nullptr;
  return ob_group_data_srch(s, map[word]);
}

// Takes empty slots from the top of the stack. Behind its limit the stack always has 64 more slots for natives, so the
// limit is only checked for more slots than that.
Slot* take_slots(EngineState& e, size_t count) {
  constexpr size_t always_there = 64;
  Slot* const first = stack_top(e);
  const bool may_lack_room = count > always_there;
  if (may_lack_room && reinterpret_cast<std::byte*>(first + count) > e.real_limit) throw std::bad_alloc();
  std::fill_n(first, count, Slot{});
  e.expr_stack_top = first + count;
  return first;
}

// Frees what the value owns. Borrowed values, and objects, which somebody else holds, are left alone.
void discard(ObThis* s, OBDATA& value) {
  const bool is_borrowed = value.flags & mode_mask;
  if (value.is_object() || value.is_reference() || is_borrowed) return;
  ot_free_out_node(s, value);
}

}  // namespace

GroupScope::GroupScope(ObThis* s, const GroupIndex& index)
    : session_(s), group_(begin_in_group(s, index)), outer_group_(std::exchange(s->current_group, group_)) {
  ++s->engine.call_level;
}

GroupScope::~GroupScope() {
  --session_->engine.call_level;
  session_->current_group = outer_group_;
}

uint16_t GroupScope::group() const { return group_ ? group_->id : no_group; }

// ---- Beginning and end

RoutineFrame::RoutineFrame(ObThis* s, const GroupIndex& index, std::initializer_list<OBDATA> locals)
    : GroupScope(s, index), arguments_(s->call.arguments), slots_(take_slots(s->engine, first_local + locals.size())),
      slot_count_(uint32_t(first_local + locals.size())), outer_(std::exchange(s->native_error_ctx, this)),
      caller_(s->engine.frame), class_id_(no_class), prototype_(0xFFFF) {
  // A call from a script has noted which routine this is. The note is cleared here, or the next frame would take it,
  // too.
  MachineCodeState* const state = s->machine_code.get();
  if (state && handle_group(state->called_class) == group()) {
    class_id_ = handle_class(state->called_class);
    prototype_ = state->called_prototype;
    state->called_class = class_handle(no_group, no_class);
  }
  // All classes descend from fluxobject, so this type fits every object.
  slots_[own_object].node = node_object(s->call.curr_rtinst, ids::type::fluxobject, no_group);
  for (size_t i = 0; i < locals.size(); ++i) slots_[first_local + i].node = locals.begin()[i];
  for (uint32_t i = 0; i < slot_count_; ++i) otcg_add_object_argument_reference(s, slots_[i].node);
  for (uint32_t i = 0; i < arguments_.count; ++i) otcg_add_object_argument_reference(s, *variable(i));
}

RoutineFrame::~RoutineFrame() {
  ObThis* const s = session_;
  s->engine.expr_stack_top = slots_ + slot_count_;  // what is freed may run scripts, which use the stack from here on
  for (uint32_t i = 0; i < arguments_.count; ++i)
    if (variable(i)->is_object()) ot_free_out_node(s, *variable(i));
  for (uint32_t i = slot_count_; i-- > 0;) ot_free_out_node(s, slots_[i].node);
  s->engine.expr_stack_top = slots_;
  s->native_error_ctx = outer_;
}

int32_t RoutineFrame::finish() {
  if (!check()) return error_tail();
  ot_no_return_val(session_);
  return 1;
}

int32_t RoutineFrame::finish(const OBDATA& value) {
  ot_set_return_val(session_, value);
  if (value.is_object() && value.object) value.object->stacked = true;  // the caller's stack may be all that holds it
  if (!check()) return error_tail();
  return 1;
}

int32_t RoutineFrame::error_tail() {
  ot_set_null_return_val(session_, type_any);
  return !failed_;  // 0 makes the call fail; after 1, the caller finds the exception that is pending
}

// ---- Steps

OBDATA* RoutineFrame::variable(uint32_t index) {
  if (index < arguments_.count) return &arguments_[index];
  index -= arguments_.count;
  if (index >= slot_count_ - first_local) return nullptr;
  return &slots_[first_local + index].node;
}

OBDATA& RoutineFrame::result() { return slots_[last_result].node; }

OB_OBJECT_BASE* RoutineFrame::self() {
  OB_OBJECT_BASE* const object = slots_[own_object].node.object;
  if (object) return object;
  rt_error(session_, err_null_object);
  if (!session_->engine.pending_exception) check(false);
  return nullptr;
}

bool RoutineFrame::check(bool succeeded) {
  if (!succeeded && !session_->engine.pending_exception) rt_error(session_, err_machine_code);
  failed_ |= !succeeded;
  return !failed_ && !session_->engine.pending_exception;
}

// Puts a value into the place for results. A new object gets its holder before the old result is freed, since that may
// be the only one that holds it.
void RoutineFrame::keep_result(const OBDATA& value) {
  OBDATA& place = result();
  if (value.is_object() && value.object) ++value.object->holder_count;
  ot_free_out_node(session_, place);
  place = value;
}

bool RoutineFrame::after_call(int32_t status, std::span<OBDATA> arguments, const OBDATA& value) {
  keep_result(value);
  if (status >= 0) return check();
  for (OBDATA& argument : arguments) discard(session_, argument);  // the failed call hasn't taken over its arguments
  if (session_->engine.pending_exception) return false;
  session_->debug_trace.write(debug_lines, u"*** WE HAVE A PROBLEM HERE. Error = 6c4 ***");
  return check(false);
}

bool RoutineFrame::invoke(OB_OBJECT_BASE* object, uint16_t slot, std::span<OBDATA> arguments) {
  return invoke_as(no_class, object, slot, arguments);
}

bool RoutineFrame::invoke_as(uint16_t class_id, OB_OBJECT_BASE* object, uint16_t slot, std::span<OBDATA> arguments) {
  OB_RUNTIME_CLASS* const type = class_id == no_class ? nullptr : ob_get_runtime_class(session_, group_, class_id);
  if (!object && check()) rt_error(session_, err_null_object);
  OBDATA value;
  const bool has_class = type || class_id == no_class;
  int32_t status = call_failed;
  if (object && has_class && check())
    status = object->invokeStatic(type, slot, uint32_t(arguments.size()), arguments.data(), value);
  return after_call(status, arguments, value);
}

bool RoutineFrame::call(uint16_t class_id, uint16_t slot, std::span<OBDATA> arguments) {
  OB_RUNTIME_CLASS* const type = ob_get_runtime_class(session_, group_, class_id);
  OBDATA value;
  CallResult status = call_failed;
  if (type && check()) status = type->invokeStatic(session_, nullptr, slot, arguments, value);
  // An object reports the errors of its calls itself. Here the class was called, which doesn't.
  return after_call(report_call(session_, status, err_bad_routine), arguments, value);
}

bool RoutineFrame::create(uint16_t class_id) {
  OB_OBJECT_BASE* const object = ob_create_object(session_, class_handle(group(), class_id));
  keep_result(node_object(object, class_id, group()));
  return check(object);
}

// ---- Where a run stands

// Interpreted scripts and routines in machine code have different kinds of frames. Here both are counted together, from
// the innermost one outwards: a routine's caller_ tells which scripts run within it.
struct FrameChain {
  static std::optional<CodePlace> place(ObThis* s, uint32_t& depth) {
    const Frame* script = s->engine.frame;
    uint32_t scripts = 0;
    uint32_t routines = 0;
    for (const RoutineFrame* frame = s->native_error_ctx; frame; frame = frame->outer_) {
      for (; script > frame->caller_; --script)
        if (script->routine) ++scripts;
      if (scripts + routines > depth) break;
      if (!frame->group_) continue;
      if (scripts + routines == depth) return place_in(s, *frame);
      ++routines;
    }
    depth -= routines;  // `depth` means an interpreted script, and is now its number among these alone
    return {};
  }

 private:
  static CodePlace place_in(ObThis* s, const RoutineFrame& frame) {
    OB_GROUP_DATA* group = frame.group_;
    OB_CLASS_ENTRY* type = nullptr;
    if (frame.class_id_ != no_class) type = ob_get_class_entry(s, group, frame.class_id_);
    return {.group = frame.group_,
            .type = type,
            .class_id = frame.class_id_,
            .prototype = frame.prototype_,
            .line = frame.line};
  }
};

std::optional<CodePlace> machine_code_place(ObThis* s, uint32_t& depth) { return FrameChain::place(s, depth); }

// ---- In place of instructions

namespace {

// Assigns a value, which belongs to the place from then on. Without a place the value is freed, and the answer is 0.
int32_t store(ObThis* s, OBDATA* place, OBDATA value) {
  if (!place) {
    discard(s, value);
    return 0;
  }
  const bool is_any_itself = place->type == type_any && !place->is_array();
  const bool takes_all_types = place->flags & flag_any || is_any_itself;
  if (!takes_all_types) return ot_set_lvalue(s, *place, value);
  ot_assign_lvalue_any(s, *place, value);
  return 1;
}

int32_t store_item(ObThis* s, const OBDATA* place, uint32_t item, OBDATA value) {
  if (!place || !place->is_array() || !place->array) return store(s, nullptr, value);
  if (item == 0) {
    rt_error(s, err_array_boundary);
    return store(s, nullptr, value);
  }
  return store(s, ot_array_index(s, *place->array, item - 1), value);
}

// A variable of the running routine as it is declared, which may be a reference; null when there is none.
OBDATA* declared_variable(ObThis* s, uint32_t index) {
  if (!s->native_error_ctx) return nullptr;
  return s->native_error_ctx->variable(index);
}

// Returns two texts or blobs that were joined. If they are too long together the result is null, although neither of
// them was. That is an error, and the answer is 0 if it ends the run.
int32_t answer_joined(ObThis* s, const OBDATA& joined) {
  ot_set_return_val(s, joined);
  return !s->call.result.node.is_null() || !s->engine.halt_flag();
}

}  // namespace

int32_t otcg_string_cat(ObThis* s, std::u16string_view a, bool a_null, std::u16string_view b, bool b_null) {
  if (a_null || b_null) {
    ot_set_return_val(s, node_null(type_string));
    return 1;
  }
  return answer_joined(s, ot_string_cat(s, node_string(s, a), node_string(s, b)));
}

int32_t otcg_binary_cat(ObThis* s, std::span<const uint8_t> a, bool a_null, std::span<const uint8_t> b, bool b_null) {
  if (a_null || b_null) {
    ot_set_return_val(s, node_null(type_blob));
    return 1;
  }
  return answer_joined(s, ot_binary_cat(s, node_blob(s, a), node_blob(s, b)));
}

void otcg_add_object_argument_reference(ObThis*, OBDATA& argument) {
  if (argument.is_object() && argument.object) argument.object->addHolder(&argument, Holder::outside);
}

uint16_t otcg_embedded_group(ObThis* s, uint16_t group, uint16_t class_id) {
  return handle_group(class_place(s, class_handle(group, class_id)).handle());
}

OBDATA* ot_get_local_var(ObThis* s, uint32_t index) {
  OBDATA* const variable = declared_variable(s, index);
  if (variable && variable->is_reference()) return referred_place(s, *variable->ref);
  return variable;
}

OBDATA* ot_get_shared_var(ObThis* s, uint16_t group, uint32_t index) {
  if (!ob_group_data_srch(s, group)) return nullptr;
  std::vector<LookupEntry>& variables = s->group_table[group].shared;
  if (index >= variables.size()) return nullptr;
  return &variables[index].node;
}

int32_t ot_set_local_var(ObThis* s, uint32_t index, OBDATA value) {
  OBDATA* const variable = declared_variable(s, index);
  if (variable && variable->is_reference()) return ot_assign_ref_any(s, variable->ref, value);
  return store(s, variable, value);
}

int32_t ot_set_shared_var(ObThis* s, uint16_t group, uint32_t index, OBDATA value) {
  return store(s, ot_get_shared_var(s, group, index), value);
}

int32_t ot_set_obinst_var(ObThis* s, OB_OBJECT_BASE* object, uint32_t field, OBDATA value) {
  if (!object) return store(s, nullptr, value);
  return object->setField(field, value) == call_done;
}

int32_t ot_set_local_array_item(ObThis* s, uint32_t index, uint32_t item, OBDATA value) {
  return store_item(s, ot_get_local_var(s, index), item, value);
}

int32_t ot_set_shared_array_item(ObThis* s, uint16_t group, uint32_t index, uint32_t item, OBDATA value) {
  return store_item(s, ot_get_shared_var(s, group, index), item, value);
}

int32_t ot_set_obinst_array_item(ObThis* s, OB_OBJECT_BASE* object, uint32_t field, uint32_t item, OBDATA value) {
  return store_item(s, object ? object->getFieldRef(field) : nullptr, item, value);
}

}  // namespace kx
