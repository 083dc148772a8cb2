// Assignment: storing a value in a variable, field or array item. The value that was there ends, and with it perhaps an
// object, whose destructor is a script. The destructor may do anything, even end the place itself.
#include <algorithm>
#include <cstring>

#include "runtime/objmgr/objects/objects.h"
#include "runtime/values/internal.h"

namespace kx {
namespace {

constexpr uint16_t heap_style = style_heap << style_shift;

// Sets the flags that change with the value. The mode (mode_mask) says how a caller has passed the old value, so it is
// cleared.
void set_flags(OBDATA& target, const OBDATA& value, uint16_t style) {
  target.flags = uint16_t((target.flags & ~(flag_null | style_mask | mode_mask)) | style | (value.flags & flag_null));
}

bool has_fixed_places(const OBDATA& n) { return n.type == type_decimal && n.places() != any_places; }

// Releases the old value. Its destructors find the place empty; what they put there is released, too. False when they
// have ended the place itself.
bool vacate(ObThis* s, OBDATA& target) {
  const WatchedPlace place(s, target);
  if (target.is_object()) ob_clear_instance_ref(s, &target);
  const auto has_payload = [&] { return target.u && ot_type_loc(target) && !target.is_object(); };
  while (place.exists() && has_payload()) ot_free_out_node(s, target);
  // An object that a destructor has put there isn't ended, since its own destructor might put the next one there.
  if (place.exists() && target.is_object()) ob_clear_instance_ref_no_del(s, &target);
  return place.exists();
}

// While they are null, decimals and blobs of fixed length keep their memory.
void set_null(ObThis* s, OBDATA& target) {
  const bool keeps_memory = target.type == type_decimal || has_fixed_length(target);
  if (keeps_memory || vacate(s, target)) target.flags |= flag_null;
}

// Releases the old value before `value` is stored. If the object in `value` is destroyed meanwhile, `value` refers to
// no object any more. False when the place itself has ended: then `value` has been freed.
bool vacate_for(ObThis* s, OBDATA& target, OBDATA& value) {
  const bool may_run_scripts = target.u && target.is_object();
  if (!may_run_scripts) {
    ot_free_out_node(s, target);
    return true;
  }
  {
    const KeptValue kept(s, value);
    const bool exists = vacate(s, target);
    value = kept.value;
    if (exists) return true;
  }
  free_value(s, value);
  return false;
}

// A structure gets its new value before the old one ends, so whoever uses it meanwhile finds one of the two.
void store_object(ObThis* s, OBDATA& target, OB_OBJECT_BASE* object, bool null) {
  OBDATA value = node_object(object, target.type, target.group);
  OB_OBJECT_BASE* const old = target.object;
  const bool old_lives_on = !old || old->holder_count > 1;
  const bool is_replaced = object != old && (old_lives_on || is_structure(target));
  if (is_replaced) {
    if (old) old->removeHolder(&target);
    hold_object(s, target, object);
  } else if (object != old) {
    if (!vacate_for(s, target, value)) return;
    hold_object(s, target, value.object);
  }
  target.flags = uint16_t((target.flags & ~(flag_null | mode_mask | style_mask)) | heap_style | (null ? flag_null : 0));
  target.mark = mark_owned;
  if (is_replaced && !old_lives_on) release_object(s, old);  // last, since scripts may end the place
}

void take_payload(ObThis* s, OBDATA& target, OBDATA value) {
  if (value.is_null()) {
    free_value(s, value);
    return set_null(s, target);
  }
  value = own_value(s, value);
  const OBDATA old = target;
  target.p = value.p;
  target.mark = mark_owned;
  set_flags(target, value, heap_style);
  if (old.p && owns_payload(old)) pool_free(old.p);
}

// A slot of the value stack has room for a decimal after its node; any other place gets a block of memory.
Decimal* decimal_room(ObThis* s, OBDATA& place) {
  auto* behind = reinterpret_cast<Decimal*>(&place + 1);
  const bool has_decimal = place.dec && (place.flags & style_mask) == heap_style;
  if (has_decimal && (place.mark == mark_owned || place.dec == behind)) return place.dec;
  // Otherwise the place has no decimal yet, or only a borrowed one, which stays as it is.
  if (on_value_stack(s, &place)) {
    place.mark = mark_borrowed;
    place.dec = behind;
    return behind;
  }
  place.mark = mark_owned;
  place.dec = static_cast<Decimal*>(s->lvalue_subpool->alloc(sizeof(Decimal)));
  return place.dec;
}

// A copy of `value` is rounded, so that `value` itself stays in registers. If it lay in memory, copying its 16 bytes
// would have to wait until both halves are written.
void store_decimal(ObThis* s, OBDATA& target, Decimal value) {
  if (has_fixed_places(target)) {
    Decimal rounded;
    dec_round(rounded, Decimal(value), target.places());
    value = rounded;
  }
  *decimal_room(s, target) = value;
  target.flags = uint16_t((target.flags & ~(flag_null | style_mask)) | heap_style);
}

// Rounds decimal items, and those to come (`array.empty`), to the places that their array's variable is declared with.
void round_items(ObThis* s, const OBDATA& variable) {
  if (variable.type != type_decimal || !variable.array || variable.array->item_type() != type_decimal) return;
  ScriptArray& array = *variable.array;
  if (!has_fixed_places(variable) && !has_fixed_places(array.empty)) return;
  const uint16_t places = variable.flags & places_mask;
  const auto with_places = [places](uint16_t flags) { return uint16_t((flags & ~places_mask) | places); };
  array.empty.flags = with_places(array.empty.flags);
  for (uint32_t i = 0; i < array.count; ++i) {
    OBDATA& item = *array.at(i);
    item.flags = with_places(item.flags);
    if (!item.is_null()) store_decimal(s, item, decimal_of(item));
  }
}

// Gives blobs that are items, and those to come, the length with which their array's variable is declared, as `empty`
// says, or lets them have any.
void size_items(ObThis* s, ScriptArray& array, const OBDATA& empty) {
  if (array.item_type() != type_blob || (!has_fixed_length(empty) && !has_fixed_length(array.empty))) return;
  array.empty = empty;
  for (uint32_t i = 0; i < array.count; ++i) {
    const OBDATA old = std::exchange(*array.at(i), empty);
    ot_init_var_node(s, *array.at(i));
    ot_assign_lvalue_blob(s, *array.at(i), old);
  }
}

// Whether the object is of the target's class; an error if not.
bool fits(ObThis* s, const OBDATA& target, OB_OBJECT_BASE* object) {
  return ot_check_obinst_assign(s, object, class_handle(target.group, target.type));
}

// The end of an assignment that isn't possible: an error, and the value is freed.
int32_t mismatch(ObThis* s, const OBDATA& target, const OBDATA& value) {
  const int32_t answer =
      rt_error(s, err_any_conversion, ot_get_class_name(s, value), ot_get_class_name(s, target.type, target.group));
  free_value(s, value);
  return answer;
}

void store_number(ObThis* s, OBDATA& target, const OBDATA& value) {
  if (target.type == type_decimal) return store_decimal(s, target, ot_get_dec_value(value));
  Decimal unused;  // the target is no decimal
  target.u = value.type == target.type ? value.u : convert_number(value, target.type, unused).u;
  target.flags &= ~(flag_null | mode_mask);
}

int32_t store_class_value(ObThis* s, OBDATA& target, const OBDATA& value, bool check_class) {
  if (target.flags & flag_enumerated) {
    if (!value.is_enumerated()) return mismatch(s, target, value);
    target.u = uint16_t(value.u);
    target.flags &= ~(flag_null | mode_mask);
    return 1;
  }
  if (!value.is_object()) return mismatch(s, target, value);
  if (check_class && value.object && !fits(s, target, value.object)) return after_error(s);
  store_object(s, target, value.object, /*null=*/false);
  return 1;
}

// Stores a value that isn't null. Neither it nor the target is an array.
int32_t set_single_value(ObThis* s, OBDATA& target, OBDATA value, bool check_class) {
  if (target.is_class()) return store_class_value(s, target, value, check_class);
  if (is_numeric(target.type) && is_numeric(value.type)) {
    store_number(s, target, value);
    free_value(s, value);
    return 1;
  }
  const bool is_text = value.type == type_string || value.type == type_character;
  if (is_text && target.type == type_character) {
    target.u = ot_get_char_value(value);
    target.flags &= ~(flag_null | mode_mask);
    free_value(s, value);
    return 1;
  }
  if (is_text && target.type == type_string) {
    take_payload(s, target, value.type == type_string ? value : node_string(s, ot_get_string_value(value)));
    return 1;
  }
  if (target.type != value.type) return mismatch(s, target, value);
  if (target.type == type_blob) {
    ot_assign_lvalue_blob(s, target, value);
  } else if (held_by_pointer(target.type)) {
    take_payload(s, target, value);
  } else {
    set_flags(target, value, value.flags & style_mask);
    target.u = value.u;
    target.group = value.group;  // cursors are declared in the constants of this group
  }
  return 1;
}

}  // namespace

void ot_assign_lvalue_dec(ObThis* s, OBDATA& target, const Decimal& value, bool null) {
  if (null) target.flags |= flag_null;
  else store_decimal(s, target, value);
}

void assign_as_string(ObThis* s, OBDATA& target, OBDATA value) { take_payload(s, target, value); }

void ot_assign_lvalue_blob(ObThis* s, OBDATA& target, OBDATA value) {
  const size_t length = bytes_of(target).size();
  if (!has_fixed_length(target) || value.is_null() || bytes_of(value).size() == length) {
    return take_payload(s, target, value);
  }

  // The value is cut to the target's length, or filled up with zeros.
  OwnedOperand source(s, value);
  const auto bytes = bytes_of(value).first(std::min(length, bytes_of(value).size()));
  OBDATA sized = node_blob(ob_alloc_blob(s, length));
  std::copy(bytes.begin(), bytes.end(), sized.blob + length_bytes);
  std::memset(sized.blob + length_bytes + bytes.size(), 0, length - bytes.size());
  take_payload(s, target, sized);
}

void ot_assign_lvalue_array(ObThis* s, OBDATA& target, OBDATA value) {
  value = own_value(s, value);
  OBDATA old = target;
  target.array = value.array;
  target.mark = mark_owned;
  target.flags = uint16_t((target.flags & ~(flag_null | mode_mask | style_mask)) | flag_array | heap_style |
                          (value.flags & flag_null));
  round_items(s, target);
  if (target.array && old.array && old.array->item_type() == type_blob) size_items(s, *target.array, old.array->empty);
  ot_free_out_node(s, old);  // last, since scripts may run when the old items end
}

// `argument` was copied with the places that its value had elsewhere. Only decimals and blobs have such a flag.
void fit_argument(ObThis* s, OBDATA& argument, const OBDATA& parameter) {
  if (argument.type != type_decimal && argument.type != type_blob) return;
  uint16_t places = places_mask;  // any number of them
  if (parameter.type == type_decimal) places = parameter.flags & places_mask;
  if (argument.type == type_blob) places = 0;  // a blob has a mark for "fixed length" in these bits
  argument.flags = uint16_t((argument.flags & ~places_mask) | places);
  if (argument.is_array()) round_items(s, argument);
  if (argument.is_array() && argument.array) size_items(s, *argument.array, node_empty(type_blob));
  else if (has_fixed_places(argument) && !argument.is_null()) store_decimal(s, argument, decimal_of(argument));
}

void ot_assign_lvalue_obinst(ObThis* s, OBDATA& target, OB_OBJECT_BASE* object) {
  store_object(s, target, object, /*null=*/!object);
}

bool ot_check_obinst_assign(ObThis* s, OB_OBJECT_BASE* object, OB_CLASS_HNDL type) {
  if (object_is_a(s, object, type)) return true;
  rt_error(s, err_object_type, object->getClassName(), ot_get_class_name(s, handle_class(type), handle_group(type)));
  return false;
}

int32_t ot_assign_obinst_checked(ObThis* s, OBDATA& target, OB_OBJECT_BASE* object) {
  if (object && !fits(s, target, object)) return after_error(s);
  ot_assign_lvalue_obinst(s, target, target.flags & flag_autoinstantiate ? ob_copy_rtinst(s, object) : object);
  return 1;
}

// For a place of type any, which has the type of its value. flag_any says that it can get another type.
void ot_assign_lvalue_any(ObThis* s, OBDATA& target, OBDATA value) {
  constexpr uint16_t taken = flag_null | places_mask | style_mask | flag_array;  // the flags that come from the value
  const bool are_plain = !ot_type_loc(target) && !ot_type_loc(value) && !value.is_reference();
  if (are_plain) {  // nothing has to be freed, copied or held
    const uint16_t any = target.type == type_any ? flag_any : 0;
    const uint16_t flags = uint16_t((target.flags & ~(taken | mode_mask)) | (value.flags & taken) | any);
    target = make_node(value.u, flags, value.type, value.group);
    return;
  }

  // A decimal is copied at once, since it may be borrowed from the old value.
  const bool is_decimal = value.type == type_decimal && !value.is_array();
  const Decimal number = is_decimal ? decimal_of(value) : Decimal{};
  if (!is_decimal) value = own_value(s, value);
  if (target.type == type_any) target.flags |= flag_any;
  OBDATA old{};  // a structure or an array, which ends when the new value is there
  if (target.is_array() || brings_structure(target)) {
    old = target;
    if (old.is_object()) old.object->removeHolder(&target);
  } else if (!vacate_for(s, target, value)) {
    return;
  }

  const uint16_t flags = uint16_t((target.flags & ~(taken | mode_mask)) | (value.flags & taken));
  target = make_node(0, flags, value.type, value.group);
  if (value.type == type_decimal) target.flags |= places_mask;  // any number of places
  if (value.type == type_blob) target.flags &= ~places_mask;    // any length
  if (value.is_object()) {
    hold_object(s, target, value.object);
  } else if (is_decimal) {
    if (!value.is_null()) store_decimal(s, target, number);
    free_value(s, value);
  } else {
    target.u = value.u;
  }
  ot_free_out_node(s, old);  // last, since scripts may end the place
}

// For an argument that is passed by reference: the place gets its RefPackage.
static void take_reference(ObThis* s, OBDATA& target, const OBDATA& value) {
  ot_free_out_node(s, target);
  target.ref = value.ref;
  target.mark = mark_borrowed;
  if (target.type == type_any) {
    target.type = value.type;
    target.flags = value.flags;
    target.group = value.group;
  }
  constexpr uint16_t taken = mode_mask | style_mask;
  target.flags = uint16_t((target.flags & ~(taken | flag_null)) | (value.flags & taken));
}

// Sorts out arrays, nulls and anys; what is left is one value for a place of one type.
int32_t ot_set_lvalue(ObThis* s, OBDATA& target, OBDATA value, bool check_class) {
  if (value.is_reference()) {
    take_reference(s, target, value);
    return 1;
  }
  if (target.type == type_any || target.flags & flag_any) {
    ot_assign_lvalue_any(s, target, value);
    return 1;
  }
  if (target.is_array()) {
    if (value.is_array()) {
      ot_assign_lvalue_array(s, target, value);
      return 1;
    }
    if (value.is_null()) {
      free_value(s, value);
      ot_assign_lvalue_array(s, target, node_array(nullptr, target.type));
      return 1;
    }
    if (value.type == type_string && target.type == type_character) {
      const OwnedOperand text(s, value);
      ot_assign_lvalue_array(s, target, ot_create_chararray_from_string(s, text_of(value)));
      return 1;
    }
  } else if (value.is_null()) {
    free_value(s, value);
    set_null(s, target);
    return 1;
  } else if (!value.is_array()) {
    return set_single_value(s, target, value, check_class);
  }
  return mismatch(s, target, value);
}

}  // namespace kx
