// Instances of script classes: memory, creation, fields, copies, destruction.
#include "runtime/classes/classes.h"
#include "runtime/engine/calls.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/objects.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

constexpr uint32_t slab_instances = 128;
constexpr uint16_t constructor_slot = 0, destructor_slot = 1;

// Whether a field begins with a value of its own instead of a bit copy of the image.
bool needs_own_value(const OBDATA& field) {
  return field.is_array() || (field.is_object() && field.flags & flag_autoinstantiate) ||
         (field.type == type_blob && field.style() == style_long);
}

bool owns_nothing_ever(const OBDATA& field) { return !ot_type_loc(field) && field.type != type_any; }

bool has_script(const OB_CLASS_ENTRY& entry, uint16_t slot) {
  return slot < entry.vtable.size() && entry.vtable[slot].routine != 0xFFFF;
}

}  // namespace

SessionClass foreign_class;

SessionClass* ob_session_class(ObThis* s, OB_GROUP_DATA* group, uint16_t class_id) {
  OB_RUNTIME_CLASS* shared = ob_get_runtime_class(s, group, class_id);
  if (!shared) return nullptr;
  std::vector<std::unique_ptr<SessionClass>>& classes = s->group_table[shared->group->id].classes;
  const size_t index = shared->id & 0x3FFF;
  if (index >= classes.size()) classes.resize(index + 1);
  if (classes[index]) return classes[index].get();
  classes[index] = std::make_unique<SessionClass>();
  SessionClass& type = *classes[index];
  const OB_CLASS_ENTRY& entry = *shared->entry;
  prepare_targets(*shared);
  type.shared = shared;
  type.targets = shared->targets.data();
  type.slots = uint32_t(shared->targets.size());
  type.fields = shared->field_count();
  type.light = !has_script(entry, constructor_slot) && !has_script(entry, destructor_slot) &&
               std::none_of(entry.image.begin(), entry.image.end(), needs_own_value);
  type.plain = type.light && std::all_of(entry.image.begin(), entry.image.end(), owns_nothing_ever);
  const OBDATA reference = make_node(0, flags_heap, shared->id, shared->group->id);
  std::memcpy(&type.object_meta, &reference.flags, sizeof type.object_meta);
  return &type;
}

void add_slab(ObThis* s, SessionClass& type) {
  const size_t size = sizeof(OB_OBJECT_LOCAL) + type.shared->field_count() * sizeof(OBDATA);
  std::byte* slab = type.slabs.emplace_back(new std::byte[size * slab_instances]).get();
  for (uint32_t i = slab_instances; i-- > 0;) {
    auto* o = new (slab + i * size) OB_OBJECT_LOCAL(s);
    o->type = &type;
    o->live = false;
    o->parent = node_object(type.free_list, type_void, no_group);
    type.free_list = o;
  }
}

// ---- Creating

OB_OBJECT_BASE* ob_create_object(ObThis* s, OB_CLASS_HNDL type) {
  const ClassPlace place = handle_group(type) == no_group ? ob_find_class(s, s->current_group, handle_class(type))
                                                          : ob_find_class(s, type);
  SessionClass* found = place ? ob_session_class(s, place.group, place.id()) : nullptr;
  return found ? ob_create_object(s, *found) : nullptr;
}

OB_OBJECT_BASE* ob_create_object(ObThis* s, SessionClass& type, OB_OBJECT_BASE* parent) {
  OB_OBJECT_LOCAL* o = take_instance(s, type);
  o->stacked = true;
  if (type.light) return o;
  if (!parent && type.shared->entry->header.enclosing != no_class) parent = ob_current_instance(s);
  if (parent) {
    o->parent = node_object(parent, parent->getClassInfo()->id, parent->getClassInfo()->group->id);
    parent->addHolder(&o->parent, false, true);
  }
  for (uint32_t i = 0; i < type.shared->field_count(); ++i) {
    OBDATA& field = o->fields()[i];
    if (field.is_array()) ot_copy_data_node(s, field);
    else if (needs_own_value(field)) ot_init_var_node(s, field);
  }
  if (s->engine.halt_flag() || !has_script(*type.shared->entry, constructor_slot)) return o;
  OBDATA nothing;
  ++o->holder_count;                                  // the constructor may let go of the object
  const int32_t status = o->invokeStatic(nullptr, constructor_slot, 0, nullptr, nothing);
  --o->holder_count;
  if (status < 0) {
    o->destroy(true);
    return nullptr;
  }
  o->no_destructor = s->engine.pending_exception;
  return o;
}

OB_OBJECT_BASE* ob_copy_rtinst(ObThis*, OB_OBJECT_BASE* object) {
  return object && object->holder_count ? object->copy() : object;
}

OB_OBJECT_BASE* OB_OBJECT_LOCAL::copy() {
  OB_OBJECT_LOCAL* o = take_instance(session, *type);
  o->no_destructor = no_destructor;
  o->underlying = underlying;
  if (parent.object) {
    o->parent = parent;
    parent.object->addHolder(&o->parent, false, true);
  }
  for (uint32_t i = 0; i < type->shared->field_count(); ++i) {
    o->fields()[i] = fields()[i];
    ot_copy_data_node(session, o->fields()[i]);
  }
  return o;
}

// ---- Ending

void OB_OBJECT_LOCAL::release_fields() {
  for (uint32_t i = 0; i < type->shared->field_count(); ++i) ot_free_out_node(session, fields()[i]);
}

int32_t OB_OBJECT_LOCAL::destroy(bool) {
  if (!live) return call_failed;
  EngineState& e = session->engine;
  ++e.call_level;
  live = false;
  int32_t status = call_done;
  if (!no_destructor && has_script(*type->shared->entry, destructor_slot)) {
    const bool halted = e.halt_flag();
    e.set_halt_flag(false);
    OBDATA nothing;
    status = invokeStatic(nullptr, destructor_slot, 0, nullptr, nothing);
    if (halted) e.set_halt_flag(true);
  }
  releaseHolders();
  if (parent.object) ob_clear_instance_ref_no_del(session, &parent);
  release_fields();
  recycle_instance(this);
  if (!--e.call_level || (!e.reentry_marks.empty() && e.reentry_marks.back() == e.call_level)) rt_hit_level_0(session);
  return status;
}

// ---- Fields and class

OB_RUNTIME_CLASS* OB_OBJECT_LOCAL::getClassInfo() const { return type->shared; }
std::u16string_view OB_OBJECT_LOCAL::getClassName() const { return type->shared->name; }
uint32_t OB_OBJECT_LOCAL::getNumFields() const { return type->shared->field_count(); }
uint32_t OB_OBJECT_LOCAL::getFirstUserField() const { return type->shared->entry->header.first_user_field; }

int32_t OB_OBJECT_LOCAL::getField(uint32_t field, OBDATA& value) {
  if (field < getNumFields()) {
    value = fields()[field];
    return call_done;
  }
  value = node_null(type_long);
  return call_failed;
}

int32_t OB_OBJECT_LOCAL::setField(uint32_t field, const OBDATA& value) {
  if (field >= getNumFields() || (fields()[field].is_array() && !value.is_array() && !value.is_null())) return call_failed;
  ot_set_lvalue(session, fields()[field], value);
  return call_done;
}

OBDATA* OB_OBJECT_LOCAL::getFieldRef(uint32_t field) { return field < getNumFields() ? &fields()[field] : nullptr; }

void OB_OBJECT_LOCAL::markUsed() { used = true; }

// ---- Calls

int32_t OB_OBJECT_LOCAL::invokeStatic(OB_RUNTIME_CLASS* from, uint16_t slot, uint32_t count, OBDATA* arguments,
                                      OBDATA& result) {
  return (from ? from : type->shared)->invokeStatic(session, this, slot, {arguments, count}, result);
}

int32_t OB_OBJECT_LOCAL::invokeDynamic(OB_RUNTIME_CLASS* from, bool event, std::u16string_view name, uint32_t count,
                                       OBDATA* arguments, OBDATA& result) {
  return (from ? from : type->shared)->invokeDynamic(session, this, event, name, {arguments, count}, result);
}

int32_t OB_OBJECT_LOCAL::invokeStaticAsync(OB_RUNTIME_CLASS* from, uint16_t slot, uint32_t count, OBDATA* arguments) {
  return (from ? from : type->shared)->invokeStaticAsync(session, this, slot, {arguments, count});
}

int32_t OB_OBJECT_LOCAL::invokeDynamicAsync(OB_RUNTIME_CLASS* from, bool event, std::u16string_view name,
                                            uint32_t count, OBDATA* arguments) {
  return (from ? from : type->shared)->invokeDynamicAsync(session, this, event, name, {arguments, count});
}

}  // namespace kx
