// Built-in functions about values and their types.
#include "runtime/classes/classes.h"
#include "runtime/engine/engine.h"
#include "runtime/typedef/ids/runtimeerror.h"
#include "runtime/values/values.h"

namespace kx {

// A variable of type any keeps the type of the simple value that it had, so that it can still be calculated with.
static bool set_null(ObThis* s, RefPackage* variable) {
  const bool is_array = variable->flags & flag_array && !(variable->flags & flag_any);
  if (is_array) return ot_assign_ref_array(s, variable, nullptr);
  if (variable->type != type_any) return assign_null_to(s, variable);
  const OBDATA* place = referred_place(s, *variable);
  if (!place) return false;
  if (place->is_array() || place->is_class()) return assign_null_to(s, variable);
  return ot_assign_ref_any(s, variable, node_null(place->type));
}

int32_t fnSetNull(ObThis* s, uint32_t) {
  const OBDATA* variable = ot_get_next_lvalue_arg(s);
  const bool stored = variable && set_null(s, variable->ref);
  ot_set_return_val(s, node_integer(stored ? 1 : -1));
  return 1;
}

int32_t fnClassName(ObThis* s, uint32_t) {
  ot_set_return_val(s, class_name_value(s, *ot_get_next_evaled_arg_no_convert(s)));
  return 1;
}

int32_t fnObjClassName(ObThis* s, uint32_t) {
  const OB_OBJECT_BASE* object = ot_get_curr_obinst_expr(s);  // the object whose function this is
  return_string(s, object ? std::u16string(object->getClassName()) : std::u16string());
  return 1;
}

// Tells a new object of class runtimeerror which script has made it.
int32_t fnRuntimeErrorCreate(ObThis* s, uint32_t) {
  OB_OBJECT_BASE* const error = ot_get_curr_obinst_expr(s);
  uint32_t depth = 0;
  std::optional<CodePlace> place = code_place(s);
  while (place && place->group == s->typedef_group) {  // code of the built-in classes, such as the error's own event
    ++depth;
    place = code_place(s, depth);
  }
  const bool is_in_script = place && place->group && place->type;
  if (!error || !is_in_script) return 1;
  set_string_field(error, ids::runtimeerror::objectname, place->group->group_name());
  set_string_field(error, ids::runtimeerror::class_, place->class_name());
  set_string_field(error, ids::runtimeerror::routinename, place->routine_name());
  ob_set_int_field(error, ids::runtimeerror::line, int16_t(place->line));
  return 1;
}

}  // namespace kx
