// Pushes that need more than a look at the frame: arguments passed by reference, packages, parents.
#include "runtime/engine/engine.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/links.h"
#include "runtime/model/error.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

OBDATA* variable(ObThis* s, uint16_t number) {
  const Frame& frame = *s->engine.frame;
  const std::vector<uint16_t>& slots = frame.routine->frame.variable_slot;
  return number < slots.size() ? &frame.base[slots[number]].node : nullptr;
}

// The variable, field or item behind an argument passed by reference.
OBDATA* argument_place(ObThis* s, uint16_t number) {
  const OBDATA* argument = variable(s, number);
  if (!argument || !argument->is_reference() || !argument->ref) {
    rt_error(s, err_damaged_code);
    return nullptr;
  }
  return referred_place(s, *argument->ref);
}

// Pushes a null value. The run only goes on if there is an exception that can be caught.
int32_t without_result(const ObThis* s, Slot* top) {
  top->node = node_null(type_any);
  return s->engine.pending_exception != nullptr;
}

int32_t push_argument(ObThis* s, Slot* top, const uint16_t* op) {
  const OBDATA* place = argument_place(s, op[1]);
  if (!place) return without_result(s, top);
  top->set(node_borrowed(*place));
  return 1;
}

// Pushes an argument passed by reference, as the package that it is. The package also serves as the target of an
// assignment, since what is computed until then may take away the item or object behind the reference.
int32_t push_argument_package(ObThis* s, Slot* top, const uint16_t* op) {
  const OBDATA* argument = variable(s, op[1]);
  if (!argument || !argument->is_reference()) {
    rt_error(s, err_damaged_code);
    return 0;
  }
  top->node = node_borrowed(*argument);
  return 1;
}

int32_t push_package(ObThis* s, Slot* top, OBDATA* place, uint16_t declared_type) {
  if (!place) return without_result(s, top);
  // A class has its number in the group of the variable, which needn't be the one that runs.
  const bool is_class = declared_type >= first_class_type;
  RefPackage* ref = ot_build_simple_refpak(s, *place, is_class ? place->type : declared_type);
  top->node = node_reference(ref, ref->flags, ref->type, ref->group);
  return 1;
}

int32_t push_variable_package(ObThis* s, Slot* top, const uint16_t* op) {
  OBDATA* place = variable(s, op[1]);
  if (!place) {
    rt_error(s, err_damaged_code);
    return 0;
  }
  return push_package(s, top, place, s->engine.frame->routine->source->locals.entries[op[1]].node.type);
}

template <Link::Kind kind>
int32_t push_linked_package(ObThis* s, Slot* top, const uint16_t* op) {
  OB_GROUP_DATA* group = running_group(s);
  const bool shared = kind == Link::shared_variable;
  const size_t variables = shared ? group->shared.entries.size() : group->globals.size();
  if (op[1] >= variables) {
    rt_error(s, err_damaged_code);
    return 0;
  }
  auto* place = static_cast<OBDATA*>(follow_link(s, link_number(s, {kind, group->id, op[1]})));
  // If a global symbol names a variable, its `type_id` is the type.
  const uint16_t type = shared ? group->shared.entries[op[1]].node.type : group->globals[op[1]].type_id;
  return push_package(s, top, place, type);
}

// ---- Objects around the running object

OB_OBJECT_BASE* running_object(ObThis* s) {
  const OBDATA& self = s->engine.frame->base->node;
  return self.is_object() ? self.object : nullptr;
}

int32_t push_object(Slot* top, OB_OBJECT_BASE* object) {
  object->stacked = true;  // a slot of the value stack has it now
  const OB_RUNTIME_CLASS* type = object->getClassInfo();
  if (type) top->node = node_object(object, type->id, type->group->id);
  else top->node = node_object(object, no_class, no_group);
  return 1;
}

// The parent that lies as many steps out as the operand says.
int32_t push_nth_parent(ObThis* s, Slot* top, const uint16_t* op) {
  OB_OBJECT_BASE* object = running_object(s);
  for (uint16_t i = 0; object && i < op[1]; ++i) object = object->getParent();
  if (object) return push_object(top, object);
  rt_error(s, err_null_object);
  return without_result(s, top);
}

int32_t push_parent(ObThis* s, Slot* top, const uint16_t*) {
  OB_OBJECT_BASE* object = running_object(s);
  if (!object) {
    rt_error(s, err_null_object);
    return without_result(s, top);
  }
  OB_OBJECT_BASE* parent = object->getParent();
  if (parent) return push_object(top, parent);
  // Unlike above, the run goes on with this null when errors are dropped.
  top->node = node_null(no_class);
  return rt_error(s, err_no_parent);
}

// The outermost object around the running one.
int32_t push_primary(ObThis* s, Slot* top, const uint16_t*) {
  OB_OBJECT_BASE* object = running_object(s);
  if (!object) {
    rt_error(s, err_null_object);
    return without_result(s, top);
  }
  while (object->getParent()) object = object->getParent();
  return push_object(top, object);
}

}  // namespace

void add_push_handlers(Handler* by_opcode) {
#define OP KX_ADD_HANDLER
#define IN_PUSH(...) __VA_ARGS__
#include "runtime/engine/opcodes.inc"
}

}  // namespace kx
