// Arrays for variables of another shape or item type, and arrays that become structures.
#include <algorithm>

#include "runtime/objmgr/objects/objects.h"
#include "runtime/values/internal.h"

namespace kx {
namespace {

// An object counts as one of its own class, whatever the class of the variable that holds it.
DeclaredType type_of_value(const OBDATA& n) {
  DeclaredType type(n);
  if (!n.is_object() || !n.object) return type;
  if (const OB_RUNTIME_CLASS* own = n.object->getClassInfo()) type = DeclaredType(own->id, own->group->id);
  return type;
}

// These three answer false after an error: the value, or an item of the array, may not go to a place such as `target`.
bool check_item(ObThis* s, const OBDATA& target, const OBDATA& value) {
  const bool fits = ot_check_types(s, DeclaredType(target), type_of_value(value)) == 0;
  if (fits) return true;
  rt_error(s, err_any_mismatch, ot_get_class_name(s, target.type, target.group), ot_get_class_name(s, value));
  return false;
}

// The object itself must be of the place's class, which ot_check_types doesn't tell.
bool check_object(ObThis* s, const OBDATA& target, const OBDATA& value) {
  if (!target.is_object() || !value.is_object() || !value.object) return true;
  return ot_check_obinst_assign(s, value.object, class_handle(target.group, target.type));
}

// Each item is only looked at if the declared type of the items doesn't tell enough.
bool check_items(ObThis* s, const OBDATA& target, const ScriptArray& source) {
  if (target.type == type_any) return true;
  const bool is_mixed = source.item_type() == type_any;
  if (!is_mixed && !check_item(s, target, source.empty)) return false;
  if (!is_mixed && !target.is_object()) return true;
  for (uint32_t i = 0; i < source.count; ++i) {
    if (is_mixed && !check_item(s, target, *source.at(i))) return false;
    if (!check_object(s, target, *source.at(i))) return false;
  }
  return true;
}

// An item of type any that was never given a value fits everywhere, and leaves the empty value there.
bool is_unset(const OBDATA& n) { return n.type == type_any && !n.is_array() && !n.is_null(); }

// Stores an item in the new array. `node_borrowed` lends the value, so that the old array keeps it.
void copy_item(ObThis* s, OBDATA& target, const OBDATA& value) {
  if (target.type == type_any) return ot_assign_lvalue_any(s, target, node_borrowed(value));
  if (is_unset(value)) return ot_init_var_node(s, target);
  if (!value.is_object()) {
    ot_set_lvalue(s, target, node_borrowed(value));
    return;
  }
  target.object = value.object;
  target.flags |= value.flags & flag_null;
  ot_copy_data_node(s, target);  // makes `target` one more holder of the object; a structure is copied
}

// Stores an item in a field of a structure. The field keeps its declared type, and an array its type of items and
// bounds. False if the item doesn't fit, with or without an error.
bool fill_field(ObThis* s, OB_OBJECT_BASE* object, uint32_t field, OBDATA value) {
  const OBDATA& declared = object->getClassInfo()->image()[field];  // the field's first value, with its declared type
  if (is_unset(value)) return true;
  const auto has_day = [](uint16_t type) { return type == type_date || type == type_datetime; };
  const bool are_days = has_day(value.type) && has_day(declared.type) && !value.is_array();
  if (are_days) value.type = declared.type;  // their payloads are the same
  if (ot_check_types(s, DeclaredType(declared), type_of_value(value))) return false;
  if (!check_object(s, declared, value)) return false;
  if (!declared.is_array() || value.is_null()) return object->setField(field, value_for_field(s, declared, value)) >= 0;
  const auto bounds = declared.array ? declared.array->bounds() : std::span<ArrayBound>();
  ScriptArray* const array = array_converted_to(s, value, class_handle(declared.group, declared.type), bounds);
  return array && object->setField(field, array_node(array)) >= 0;
}

// Stores the items in the fields of the object. Fields that the object has from a built-in class aren't counted.
bool fill_structure(ObThis* s, OB_OBJECT_BASE* object, const ScriptArray& items) {
  const KeptValue kept(s, object);  // scripts may run, and perhaps nothing else holds the object
  const uint32_t first = object->getFirstUserField();
  bool done = object->getClassInfo() && object->getNumFields() >= first + items.count;
  for (uint32_t i = 0; done && i < items.count; ++i) {
    done = fill_field(s, object, first + i, node_borrowed(*items.at(i)));
  }
  if (!done && !s->engine.pending_exception) rt_error(s, err_array_object_type);
  return done;
}

// Stores the items of `source`, which are arrays themselves, in the fields of the structures in `target`.
bool fill_structures(ObThis* s, ScriptArray& target, const ScriptArray& source) {
  const KeptValue kept(s, array_node(&target));
  for (uint32_t i = 0; i < std::min(target.count, source.count); ++i) {
    const OBDATA& item = *source.at(i);
    if (!item.is_array() || !item.array) {
      rt_error(s, err_array_object_type);
      return false;
    }
    OB_OBJECT_BASE* const structure = target.at(i)->object;
    if (!structure || !fill_structure(s, structure, *item.array)) return false;
  }
  return true;
}

}  // namespace

ScriptArray* array_converted_to(ObThis* s, OBDATA value, OB_CLASS_HNDL item, std::span<const ArrayBound> bounds) {
  OwnedOperand source(s, value);
  const OBDATA empty = empty_item(s, item);
  const bool is_string = value.type == type_string && !value.is_array() && !value.is_null();
  if (is_string && empty.type == type_character) {
    if (bounds.size() == 1) return ot_create_bounded_chararray_from_string(s, text_of(value), bounds[0]).array;
    return ot_create_chararray_from_string(s, text_of(value)).array;
  }
  if (!value.is_array()) {
    rt_error(s, err_any_no_array);
    return nullptr;
  }
  if (!value.array) {
    rt_error(s, err_null_array);
    return nullptr;
  }

  ScriptArray& old = *value.array;
  const bool same_items = old.item_type() == empty.type && old.empty.group == empty.group;
  const bool fits_already = same_items && old.unbounded && bounds.empty();
  const bool is_borrowed = value.mark != mark_owned;  // somebody else goes on using the array
  if (fits_already && !is_borrowed) return source.take().array;

  const KeptValue kept_source(s, value);  // scripts may run from here on
  const uint32_t count = bounds.empty() ? old.count : count_items(bounds);
  const bool is_list_of_any = old.item_type() == type_any && old.dimensions == 1 && bounds.size() <= 1;
  const bool holds_arrays = is_list_of_any && old.count && old.at(0)->is_array();
  if (holds_arrays && is_structure(empty)) {
    ScriptArray* made = make_array(s, empty, bounds, count, /*left_to_caller=*/0);
    if (!made || fill_structures(s, *made, old)) return made;
    ob_array_free(s, made);
    return nullptr;
  }
  if (!check_items(s, empty, old)) return nullptr;
  const uint32_t copied = std::min(count, old.count);
  ScriptArray* made = make_array(s, empty, bounds, count, /*left_to_caller=*/copied);
  const KeptValue kept(s, array_node(made));
  for (uint32_t i = 0; made && i < copied; ++i) copy_item(s, *made->at(i), *old.at(i));
  return made;
}

OB_OBJECT_BASE* ot_convert_array_to_object(ObThis* s, const ScriptArray& items, OB_CLASS_HNDL type) {
  const ClassPlace place = class_place(s, type);
  if (!place.is_object()) {
    rt_error(s, err_array_object_type);
    return nullptr;
  }
  if (items.count && items.at(0)->is_array()) {
    rt_error(s, err_object_array);
    return nullptr;
  }
  if (place.entry->image.size() - place.entry->header.first_user_field != items.count) {
    rt_error(s, err_array_object_size);
    return nullptr;
  }
  OB_OBJECT_BASE* object = ob_create_object(s, type);
  if (!object || fill_structure(s, object, items)) return object;
  object->destroy();
  return nullptr;
}

}  // namespace kx
