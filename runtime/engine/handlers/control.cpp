// The instructions that destroy an object, halt the application, and throw and catch exceptions.
#include "runtime/engine/engine.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/slow.h"
#include "runtime/model/error.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/typedef/ids/runtimeerror.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

int32_t destroy(ObThis* s, Slot* top, const uint16_t*) {
  const OBDATA object = top[-1].node;
  drop_temporary(s, top[-1]);  // empties the slot
  if (object.is_null() || !object.is_object() || !object.object) return 1;
  object.object->destroy();  // a proxy ends even if its object can't be destroyed
  // The object's destructor event may have halted the application. If it has also thrown an exception, the run ends
  // when that is handled.
  return !s->engine.halt_flag() || s->engine.pending_exception;
}

int32_t halt(ObThis* s, Slot*, const uint16_t* op) {
  const bool at_once = op[1];
  if (s->server_component) {
    rt_error(s, err_halt_in_server);
    return 1;
  }
  ot_halt(s, /*run_close=*/!at_once);
  return 0;
}

// ---- Exceptions

// On the stack: a package for the variable of a clause. The variable gets the exception if the exception's class is
// that of the variable or one below. A boolean is left, which says whether the variable has got it.
int32_t catch_exception(ObThis* s, Slot* top, const uint16_t*) {
  Slot& slot = top[-1];
  EngineState& e = s->engine;
  RefPackage* variable = slot.node.is_reference() ? slot.node.ref : nullptr;
  bool fits = false;
  if (variable && e.last_exception)
    fits = object_is_a(s, e.last_exception, class_handle(variable->group, variable->type));
  int32_t go_on = 1;
  if (fits) {
    OB_OBJECT_BASE* const exception = std::exchange(e.last_exception, nullptr);
    go_on = ot_assign_ref_obinst(s, variable, exception);
  }
  free_reference(s, slot);
  slot.node = node_boolean(fits);
  return go_on;
}

// Notes where the exception was thrown; an object of the class runtimeerror gets that in its fields, too.
int32_t throw_exception(ObThis* s, Slot* top, const uint16_t*) {
  const OBDATA thrown = top[-1].node;
  drop_temporary(s, top[-1]);
  OB_OBJECT_BASE* exception = thrown.is_object() ? thrown.object : nullptr;
  if (!exception || thrown.is_null()) {
    rt_error(s, err_null_object);
    return 1;
  }
  if (const auto place = code_place(s)) {
    s->engine.thrown = {exception, class_handle(place->group->id, place->class_id), place->prototype, place->line};
    if (object_is_a(s, exception, class_handle(s->typedef_group_id, ids::type::runtimeerror))) {
      set_string_field(exception, ids::runtimeerror::objectname, place->group->group_name());
      set_string_field(exception, ids::runtimeerror::class_, place->class_name());
      set_string_field(exception, ids::runtimeerror::routinename, place->routine_name());
      ob_set_int_field(exception, ids::runtimeerror::line, int16_t(place->line));
    }
  }
  exception->stacked = true;  // temporary values may hold it, so they are searched before it ends
  s->engine.pending_exception = exception;
  return 1;
}

}  // namespace

// Besides the functions above, these are the AND, OR and NOT of values of type any.
void add_control_handlers(Handler* by_opcode) {
#define OP KX_ADD_HANDLER
#define IN_CONTROL(...) __VA_ARGS__
#include "runtime/engine/opcodes.inc"
}

}  // namespace kx
