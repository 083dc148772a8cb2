// Calls in a session that runs machine code: the class's table of functions comes before p-code and declarations.
#include "runtime/classes/classes.h"
#include "runtime/engine/calls/from_scripts.h"
#include "runtime/engine/slow.h"
#include "runtime/trace/trace.h"
#include "runtime/typedef/binding.h"

namespace kx {

CallResult rt_execute_native_routine(ObThis* s, CallTarget& target, OB_OBJECT_BASE* object, Slot* slot0,
                                     uint32_t count) {
  const OB_RUNTIME_CLASS& type = *target.type;
  const uint16_t slot = uint16_t(&target - type.targets.data());
  const PrototypePlace found = ob_type_vtable_module_srch(s, {type.group, type.entry}, slot);
  if (!found || (found.prototype->kind() == OB_PROTOTYPE::extension && !has_handwritten_code(s)))
    return call_no_routine;
  const BoundSlot bound = ob_bound_slot(s, type, slot);
  if (!bound.function && !bound.empty) return call_no_routine;
  Slot result;
  bool done = true;
  const bool is_native = found.prototype->kind() == OB_PROTOTYPE::native;
  if (is_native && !has_handwritten_code(s)) target.native = bound.function;  // from now on as in any session
  if (!is_native)  // code written by hand may change what it gets
    for (uint32_t k = 0; k < count; ++k) own_argument(s, slot0[1 + k].node);
  if (bound.function) {
    const TraceSpan traced(s, target, object);
    s->machine_code->called_class = found.owner.handle();
    s->machine_code->called_prototype = found.index;
    done = !is_native ||
           check_native_call(s, *found.owner.group, *found.owner.entry, *found.prototype, object, {slot0 + 1, count});
    if (done) done = rt_call_native_method(s, bound.function, object, slot0 + 1, count, result);
    else
      for (uint32_t k = 0; k < count; ++k) drop_temporary(s, slot0[1 + k], false);
  } else {
    for (uint32_t k = 0; k < count; ++k) drop_temporary(s, slot0[1 + k], false);
    const uint16_t declared = found.prototype->return_type;
    result.node = node_null(declared ? declared : uint16_t(type_any),
                            declared >= first_class_type ? found.owner.group->id : no_group);
  }
  replace_object(s, object, slot0, result);
  // Callers from outside see for themselves that it has failed.
  if (!done && s->engine.frame->routine && !s->engine.pending_exception) rt_error(s, err_bad_routine);
  return done ? call_done : call_failed;
}

}  // namespace kx
