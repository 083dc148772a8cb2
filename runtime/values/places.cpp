// Places that are reached through an object or passed by reference, and the fields of objects by index.
#include "runtime/distrib/distrib.h"
#include "runtime/model/hooks.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/values/internal.h"

namespace kx {
namespace {

// The caller enters where the place is.
[[gnu::always_inline]] inline RefPackage* new_package(ObThis* s, RefPackage::Kind kind, uint32_t item) {
  auto* r = new (s->lvalue_subpool->alloc(sizeof(RefPackage))) RefPackage;
  r->kind = kind;
  r->item = item;
  return r;
}

// The node that a field is declared with. Most objects of this session know it at once. For other objects the class is
// asked, and for a field that the class doesn't have, the object itself.
inline OBDATA declared_field(OB_OBJECT_BASE* object, uint32_t field) {
  if (field < object->type->fields) return object->type->shared->image()[field];
  const OB_RUNTIME_CLASS* type = object->getClassInfo();
  if (!type || field >= type->field_count()) return ob_get_field(object, field);
  return type->image()[field];
}

// A package's `notify` tells a live control that its field has changed. This one is for fields of objects that live
// elsewhere: there is no control to tell. But these fields have to be set through setField. ot_assign_ref_any does so,
// and the interpreter calls it only for packages with a `notify`.
int32_t nothing_to_tell(ObThis*, OB_OBJECT_BASE*, uint32_t, uint32_t) { return 0; }

[[gnu::always_inline]] inline RefPackage* new_field_package(ObThis* s, RefPackage::Kind kind, OB_OBJECT_BASE* object,
                                                            uint32_t field, uint32_t item, bool in_slot) {
  const OBDATA declared = declared_field(object, field);
  RefPackage* r = new_package(s, kind, item);
  r->field = field;
  r->type = declared.type;
  r->group = declared.group;
  r->flags = declared.flags;
  r->target = node_object(object, declared.type, declared.group);
  r->in_slot = in_slot;
  if (in_slot) ++object->holder_count;
  else object->addHolder(&r->target, Holder::outside);
  return r;
}

// Whether the place is reached through an object, which may have ended since.
bool names_field(const RefPackage& r) { return r.kind == RefPackage::a_field || r.kind == RefPackage::a_field_item; }

int32_t store(ObThis* s, const RefPackage& r, OBDATA& place, OBDATA value) {
  if (r.type == type_any) {
    ot_assign_lvalue_any(s, place, value);
    return 1;
  }
  if (place.is_object() && value.is_object() && value.object) return ot_assign_obinst_checked(s, place, value.object);
  return ot_set_lvalue(s, place, value, /*check_class=*/true);
}

}  // namespace

OBDATA value_for_field(ObThis* s, const OBDATA& declared, OBDATA value) {
  // A field for structures has an object of its own, so it gets a copy.
  if (value.is_object() && declared.flags & flag_autoinstantiate) value.object = ob_copy_rtinst(s, value.object);
  if (value.is_object() || declared.type == type_any) return own_value(s, value);
  uint16_t flags = declared.flags & ~flag_null;
  if (declared.type == type_blob) flags &= ~places_mask;  // only the field knows its fixed length, and keeps it itself
  OBDATA converted = make_node(0, flags, declared.type, declared.group);
  ot_set_lvalue(s, converted, value);
  return converted;
}

RefPackage* ot_build_simple_refpak(ObThis* s, OBDATA& place, uint16_t declared_type) {
  RefPackage* r = new_package(s, RefPackage::a_node, /*item=*/0);
  r->type = declared_type;
  r->group = place.group;
  r->flags = place.flags;
  r->target.place = &place;
  return r;
}

RefPackage* build_item_ref(ObThis* s, OBDATA& array_place, uint32_t item) {
  RefPackage* r = new_package(s, RefPackage::an_item, item);
  r->target.place = &array_place;
  r->flags = array_place.flags & ~flag_array;
  // An array that has come from a script of another group knows the class of its items by that group's number for it.
  const OBDATA& item_type = array_place.array ? array_place.array->empty : array_place;
  r->type = item_type.type;
  r->group = item_type.group;
  return r;
}

RefPackage* ot_build_field_refpak(ObThis* s, OB_OBJECT_BASE* object, uint32_t field, bool notify, bool in_slot) {
  RefPackage* r = new_field_package(s, RefPackage::a_field, object, field, RefPackage::whole_field, in_slot);
  if (object->isNonLocal()) r->notify = nothing_to_tell;
  else if (notify) r->notify = hooks.field_update;
  return r;
}

RefPackage* ot_build_field_item_refpak(ObThis* s, OB_OBJECT_BASE* object, uint32_t field, uint32_t item, bool in_slot) {
  RefPackage* r = new_field_package(s, RefPackage::a_field_item, object, field, item, in_slot);
  r->flags &= ~flag_array;
  r->notify = hooks.field_update;  // finds out itself whether there is a control to tell
  return r;
}

// If the array is a field, it may end with its object, which the new package must hear of, too.
RefPackage* build_item_ref(ObThis* s, RefPackage& array, uint32_t item) {
  if (names_field(array) && !array.target.object) return nullptr;
  OBDATA* const place = referred_place(s, array);
  if (!place || !place->is_array() || !place->array) return nullptr;
  if (array.kind != RefPackage::a_field) return build_item_ref(s, *place, item);
  RefPackage* r = ot_build_field_item_refpak(s, array.target.object, array.field, item, /*in_slot=*/true);
  r->notify = array.notify;
  return r;
}

void take_out_ref_package(RefPackage& r) {
  if (!r.in_slot) return;
  r.in_slot = false;
  if (!r.target.object) return;
  --r.target.object->holder_count;
  r.target.object->addHolder(&r.target, Holder::outside);
}

void free_ref_package(ObThis* s, RefPackage* r) {
  if (!r) return;
  if (names_field(*r) && r->target.object) {
    if (r->in_slot) {
      --r->target.object->holder_count;
      if (!r->target.object->holder_count) release_object(s, r->target.object);
    } else {
      ob_clear_instance_ref(s, &r->target);
    }
  }
  pool_free(r);
}

OBDATA ob_instance_fldupdate_refpkt(ObThis* s, OB_OBJECT_BASE* object, uint32_t field) {
  RefPackage* r = ot_build_field_refpak(s, object, field, /*notify=*/true);
  return node_reference(r, r->flags, r->type, r->group);
}

OBDATA* referred_place(ObThis* s, RefPackage& r) {
  switch (r.kind) {
    case RefPackage::a_node: return r.target.place;
    case RefPackage::a_field: return ot_get_field_lv(s, r.target.object, r.field);
    case RefPackage::a_field_item: {
      OBDATA* const place = ot_get_field_item_lv(s, r.target.object, r.field, r.item);
      // A null array has no items. Whatever else went wrong has raised an error of its own.
      if (!place && !s->engine.pending_exception) rt_error(s, err_subscript);
      return place;
    }
    case RefPackage::an_item: break;  // below
  }
  OBDATA& array = *r.target.place;
  if (array.is_array() && array.array) return ot_array_index(s, *array.array, r.item);
  rt_error(s, err_subscript);
  return nullptr;
}

// Fields are set through their object, since fields of objects in other sessions need that. In all other places the
// value is stored directly.
int32_t ot_assign_ref_any(ObThis* s, RefPackage* r, OBDATA value) {
  if (names_field(*r) && !r->target.object) {
    free_value(s, value);
    return rt_error(s, err_null_object);
  }
  int32_t answer = 1;
  if (r->kind == RefPackage::a_field) {
    const bool needs_check = value.is_object() && value.object && r->type >= first_class_type;
    if (needs_check && !ot_check_obinst_assign(s, value.object, class_handle(r->group, r->type))) return after_error(s);
    const OBDATA declared = make_node(0, r->flags, r->type, r->group);
    r->target.object->setField(r->field, value_for_field(s, declared, value));
  } else {
    OBDATA* place = referred_place(s, *r);
    if (place) {
      answer = store(s, *r, *place, value);
    } else {
      free_value(s, value);
      answer = after_error(s);
    }
  }
  // Storing may have run scripts, and the object may have ended in them.
  if (r->notify && r->target.object) r->notify(s, r->target.object, r->field, r->item);
  return answer;
}

int32_t ot_assign_ref_dec(ObThis* s, RefPackage* r, const Decimal& value) {
  Decimal copy = value;
  return ot_assign_ref_any(s, r, node_decimal(&copy, mark_borrowed));
}
int32_t ot_assign_ref_string(ObThis* s, RefPackage* r, std::u16string_view text) {
  return ot_assign_ref_any(s, r, node_string(s, text));
}
int32_t ot_assign_ref_blob(ObThis* s, RefPackage* r, std::span<const uint8_t> bytes) {
  return ot_assign_ref_any(s, r, node_blob(s, bytes));
}
int32_t ot_assign_ref_date(ObThis* s, RefPackage* r, const DateTime& value, uint16_t type) {
  return ot_assign_ref_any(s, r, node_date(s, value, type));
}
int32_t ot_assign_ref_obinst(ObThis* s, RefPackage* r, OB_OBJECT_BASE* object) {
  return ot_assign_ref_any(s, r, node_object(object, r->type, r->group));
}
int32_t ot_assign_ref_array(ObThis* s, RefPackage* r, ScriptArray* array) {
  return ot_assign_ref_any(s, r, array_node(array));
}
int32_t assign_null_to(ObThis* s, RefPackage* r) { return ot_assign_ref_any(s, r, node_null(r->type, r->group)); }

OB_OBJECT_BASE* ot_create_obinst_at_lval(ObThis* s, RefPackage* r) {
  OB_OBJECT_BASE* object = ob_create_object(s, class_handle(r->group, r->type));
  if (object) ot_assign_ref_obinst(s, r, object);
  return object;
}

OB_OBJECT_BASE* ot_create_obinst_with_name(ObThis* s, RefPackage* r, std::u16string_view class_name) {
  OB_OBJECT_BASE* object = rt_create_obinst(s, class_name);
  if (object) ot_assign_ref_obinst(s, r, object);
  else if (!s->engine.pending_exception) rt_error(s, err_unknown_type, class_name);
  return object;
}

// ---- Fields

OBDATA ob_get_field(OB_OBJECT_BASE* object, uint32_t field) {
  OBDATA value;
  if (object->getField(field, value) < 0) return node_null(type_long);
  return node_borrowed(value);
}

int32_t ob_set_field(OB_OBJECT_BASE* object, uint32_t field, const OBDATA& value) {
  return object->setField(field, value);
}

OBDATA* ot_get_field_lv(ObThis* s, OB_OBJECT_BASE* object, uint32_t field) {
  if (object) return object->getFieldRef(field);
  rt_error(s, err_null_object);
  return nullptr;
}

OBDATA* ot_get_field_item_lv(ObThis* s, OB_OBJECT_BASE* object, uint32_t field, uint32_t item) {
  if (!object) return ot_get_field_lv(s, object, field);
  // Of an array in another session only the item is fetched, if its object can send single items.
  if (OB_OBJECT_REMOTE* far = proxy_of_items(object, field)) return far->getItemRef(field, item, /*to_change=*/true);
  ScriptArray* array = ob_get_array_field(object, field);
  if (!array) return nullptr;
  return ot_array_index(s, *array, item);
}

std::u16string_view string_field(OB_OBJECT_BASE* object, uint32_t field) {
  const OBDATA value = ob_get_field(object, field);
  const bool is_text = value.type == type_string && !value.is_array() && !value.is_null();
  if (!is_text) return {};
  return text_of(value);
}

OB_OBJECT_BASE* ob_get_inst_field(OB_OBJECT_BASE* object, uint32_t field) {
  const OBDATA value = ob_get_field(object, field);
  return value.is_object() ? value.object : nullptr;
}

ScriptArray* ob_get_array_field(OB_OBJECT_BASE* object, uint32_t field) {
  const OBDATA value = ob_get_field(object, field);
  return value.is_array() ? value.array : nullptr;
}

int32_t set_string_field(OB_OBJECT_BASE* object, uint32_t field, std::u16string_view text) {
  return object->setField(field, node_string(object->session, text));
}
int32_t ob_set_array_field(OB_OBJECT_BASE* object, uint32_t field, ScriptArray* array) {
  return object->setField(field, node_array(array, array ? array->item_type() : uint16_t(type_void)));
}
int32_t ob_set_obinst_field(OB_OBJECT_BASE* object, uint32_t field, OB_OBJECT_BASE* value) {
  const OBDATA declared = declared_field(object, field);
  return object->setField(field, node_object(value, declared.type, declared.group));
}

}  // namespace kx
