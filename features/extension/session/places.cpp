// Extensions read and write the variables, fields and items of scripts. Each text for Context::refuse is the end of a
// sentence about the extension.
#include <algorithm>

#include "features/extension/session/operations.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/objects/objects.h"

namespace kx::extension {
namespace {

constexpr char16_t other_type[] = u"it has read a value as one of another type";

// Flags that say how a place was declared or passed. A value that is copied from such a place doesn't take these flags
// along.
constexpr uint16_t flags_of_place = flag_any | mode_mask;

bool is_date(uint16_t type) { return type >= type_date && type <= type_datetime; }

// Dates, times and datetimes are stored in the same way, and extensions may use one in place of another.
bool has_type(const OBDATA& value, uint16_t type) {
  if (type == code::Array) return value.is_array();
  if (value.is_array()) return false;
  if (type == code::Object) return value.is_object();
  if (is_date(type)) return is_date(value.type);
  return value.type == type;
}

// A date has no time, and a time no date. datetime_normal puts 00:00:00 or 1900-01-01 in place of the missing part.
DateTime date_as(const OBDATA& value, uint16_t type) {
  DateTime record = date_of(value);
  if (type == type_date) record.hour = DateTime::no_time;
  if (type == type_time) record.year = DateTime::no_date;
  return datetime_normal(record);
}

bool same_shape(const ScriptArray& a, const ScriptArray& b) {
  return std::ranges::equal(a.bounds(), b.bounds(),
                            [](ArrayBound x, ArrayBound y) { return x.lower == y.lower && x.upper == y.upper; });
}

// An array variable keeps its bounds and the type of its items, so `value` is converted to an array with these bounds
// and items. False after a runtime error.
bool reshape(ObThis* s, const OBDATA& target, OBDATA& value) {
  if (!target.array || !value.array) return true;
  if (same_shape(*target.array, *value.array) && ot_is_same_type(s, DeclaredType(target), DeclaredType(value)))
    return true;
  const std::vector<ArrayBound> bounds(target.array->bounds().begin(), target.array->bounds().end());
  const uint16_t type = target.type;
  const uint16_t group = target.group;
  value = node_array(array_converted_to(s, value, class_handle(group, type), bounds), type, group);
  return value.array;
}

// Whether a value of any type can be stored there. `ref` is a script's variable that was passed by reference. It can be
// declared as any while its node has the type of the present value.
bool takes_any(const Place& place) {
  if (is_declared_any(*place.node)) return true;
  if (!place.ref) return false;
  return place.ref->type == type_any && !(place.ref->flags & flag_array);
}

}  // namespace

// ---- Reading

Place typed_place(Context& context, const void* handle, uint16_t type) {
  const Place place = context.place(token(handle));
  if (!place || has_type(*place.node, type)) return place;
  context.refuse(other_type);
  return {};
}

// Values that aren't numbers are given to extensions as handles, through which extensions read and change them.
Token read_handle(Context& context, const Place& place, uint16_t type) {
  if (!has_type(*place.node, type)) {
    // A variable of type any that holds nothing has no handle. Asking for its handle is no mistake.
    const bool is_empty_any = place.node->type == type_any && !place.node->is_array();
    if (!is_empty_any) context.refuse(other_type);
    return 0;
  }
  if (type == code::Object) return token(context.handle(place.node->object));
  return context.handle(place);
}

// Booleans and characters are read as the numbers that are stored for them.
int64_t read_whole(Context& context, const OBDATA& value) {
  if (!value.is_array() && is_numeric(value.type)) return ot_get_longlong_value(value);
  const bool is_elsewhere = ot_type_loc(value);  // a text, an object and so on: the node has only its address
  if (is_elsewhere) {
    context.refuse(other_type);
    return 0;
  }
  if (value.type == type_character) return uint16_t(value.u);
  return int16_t(value.u);
}

double read_real(Context& context, const OBDATA& value) {
  if (value.is_array() || !is_numeric(value.type)) return double(read_whole(context, value));
  return ot_get_double_value(value);
}

// ---- Writing

OBDATA node_of(OB_OBJECT_BASE* object) {
  const OB_RUNTIME_CLASS* const type = object ? object->getClassInfo() : nullptr;
  if (!type) return node_object(object, code::Object, no_group);
  return node_object(object, type->id, type->group->id);
}

// The value isn't copied yet. `store` copies it, except for objects, which several variables can share.
std::optional<OBDATA> given_handle(Context& context, const void* handle, uint16_t type) {
  if (!handle) {
    OBDATA null = type == code::Array ? node_array(nullptr, type_any) : node_null(type);
    null.flags |= flag_null;
    return null;
  }
  if (type == code::Object) {
    OB_OBJECT_BASE* const object = context.object(as<KXObject>(token(handle)));
    if (!object) return {};
    return node_of(object);
  }
  const Place place = typed_place(context, handle, type);
  if (!place) return {};
  OBDATA value = node_borrowed(*place.node);
  value.flags &= uint16_t(~flags_of_place);
  const bool is_other_date = is_date(type) && value.type != type;
  if (!is_other_date) return value;
  if (value.is_null()) return node_null(type);
  return node_date(context.s, date_as(value, type), type);
}

// The value owns its text, array or the like, which is freed. But it only refers to an object, which stays.
void drop(Context& context, OBDATA value) {
  if (!value.is_object()) ot_free_out_node(context.s, value);
}

// Whether a variable of the target's type takes the value as it is.
bool fits(Context& context, const OBDATA& target, const OBDATA& value) {
  if (is_declared_any(target)) return true;
  if (target.is_array() != value.is_array()) return false;
  if (target.is_array())
    return ot_check_types(context.s, DeclaredType(target), DeclaredType(value)) == 0;  // 0: they fit
  // Extensions may give an enumerated value as its number.
  const bool is_number = value.type == type_long || value.type == type_integer;
  if (target.is_enumerated() && !value.is_class()) return is_number;
  if (!target.is_object()) return ot_is_same_type(context.s, DeclaredType(target), DeclaredType(value));
  if (!value.is_object()) return false;
  return !value.object || object_is_a(context.s, value.object, class_handle(target.group, target.type));
}

// Each reason for not storing the value has its own result, since extensions ask for the reason.
int32_t store(Context& context, const Place& place, std::optional<OBDATA> given) {
  if (!given) return KXR_INVALID_ARGUMENT;
  OBDATA value = *given;
  if (!place) {
    drop(context, value);
    return KXR_INVALID_ARGUMENT;
  }
  OBDATA& target = *place.node;
  const bool keeps_type = !takes_any(place);
  if (keeps_type && !fits(context, target, value)) {
    drop(context, value);
    return KXR_TYPE_MISMATCH;
  }
  if (place.readonly) {
    drop(context, value);
    return KXR_READ_ONLY;
  }
  if (keeps_type && value.is_null()) return store_null(context, place);
  if (value.is_array() && !value.array) value = node_null(type_any);  // a missing array is a plain null

  // An array of structures may get new items, whose constructors are scripts.
  const WatchedPlace watched(context.s, target);
  const bool had_exception = context.s->engine.pending_exception;
  if (keeps_type && target.is_array() && !reshape(context.s, target, value)) {
    // The extension learns of the error from the result, so the exception for this error is dropped.
    if (!had_exception) set_exception(context, /*exception=*/nullptr);
    return KXR_TYPE_MISMATCH;
  }
  if (!watched.exists()) {
    drop(context, value);
    return KXR_INVALID_ARGUMENT;
  }

  if (keeps_type && !target.is_array() && target.is_enumerated())
    value = node_enumerated(uint16_t(value.u), target.type, target.group);
  // Each variable has a structure of its own.
  if (brings_structure(value) && value.object != target.object) {
    value.object = ob_copy_rtinst(context.s, value.object);
    value.flags |= flag_autoinstantiate;
  }
  if (place.ref) ot_assign_ref_any(context.s, place.ref, value);
  else ot_set_lvalue(context.s, target, value);
  return KXR_OK;
}

// Scripts rely on an array variable having its array, and on a structure having its fields. Such a variable doesn't
// become null, but gets its first value again.
int32_t store_null(Context& context, const Place& place) {
  if (!place) return KXR_INVALID_ARGUMENT;
  if (place.readonly) return KXR_READ_ONLY;
  OBDATA& target = *place.node;
  const bool has_parts = target.is_array() || is_structure(target);
  const bool begins_anew = has_parts && !takes_any(place);
  if (begins_anew && target.is_array() && target.array) {
    const ScriptArray& old = *target.array;
    const ArrayBounds bounds{.unbounded = bool(old.unbounded), .bounds = {old.bounds().begin(), old.bounds().end()}};
    return store(context, place, ob_init_array(context.s, bounds, old.item_class()));
  }
  if (begins_anew && target.is_object() && target.object) {
    const WatchedPlace watched(context.s, target);  // the constructor may be a script
    OB_OBJECT_BASE* const fresh = ob_create_object(context.s, class_handle(target.group, target.type));
    context.give_to_frame(fresh);  // keeps it alive until it is stored
    if (!fresh || !watched.exists()) return KXR_INVALID_ARGUMENT;
    return store(context, place, node_of(fresh));
  }

  OBDATA null = node_null(target.is_array() ? uint16_t(type_any) : target.type, target.group);
  if (target.is_enumerated()) null.flags = flags_enumerated | flag_null;
  // The variable has had no array or object, so there is nothing to make anew.
  if (begins_anew) target.flags |= flag_null;
  else if (place.ref) ot_assign_ref_any(context.s, place.ref, null);
  else ot_set_lvalue(context.s, target, null);
  return KXR_OK;
}

// The new value object belongs to the extension until the extension releases it, whatever happens to the place.
IKX_Value* acquire(Context& context, const Place& place) {
  if (!place) return nullptr;
  Value& value = context.new_value(/*owner=*/Value::extension);
  OBDATA& source = *place.node;
  // If another value object owns the value, the value moves to the new value object: an array is handed over as it is,
  // and anything else is copied, and then the original is freed. A value that belongs to a script stays there, and is
  // copied.
  const bool belongs_to_value = place.value && &source == &place.value->own;
  const bool moves = belongs_to_value && !place.readonly;
  if (moves && source.is_array()) {
    const OBDATA array = source;
    source = node_array(nullptr, array.type, array.group);
    value.take(array);
  } else {
    value.take(node_borrowed(source));
  }
  value.own.flags |= flag_any;  // SetValue may give it another type, which its own setters don't (Value::set)
  if (moves && ot_type_loc(source)) ot_free_out_node(context.s, source);
  return &value;
}

// For functions without a result: a failure becomes an error of the script that called the extension.
void copy_value(Context& context, const Place& to, const Place& from) {
  if (!to || !from || to.node == from.node) return;
  OBDATA value = node_borrowed(*from.node);
  value.flags &= uint16_t(~flags_of_place);
  // A plain null fits into any variable, whatever the type of `from`.
  const bool plain_null = value.is_null() && !takes_any(to);
  const int32_t status = plain_null ? store_null(context, to) : store(context, to, value);
  if (status == KXR_READ_ONLY) context.refuse(u"it has written to a readonly argument");
  else if (status != KXR_OK) context.refuse(u"it has stored a value of another type");
}

// `null` becomes true if there is no value object, or if the value is null.
IKX_Value* value_over(Context& context, const Place& place, KXBool* null) {
  const bool any = place && is_declared_any(*place.node);
  if (null) *null = !any || place.node->is_null();
  if (!any) return nullptr;
  if (place.value) return place.value;
  Value& value = context.new_value(/*owner=*/Value::frame);
  value.part = place.part;
  return &value;
}

OBDATA empty_value(ObThis* s, const OB_GROUP_DATA& group, uint16_t type) {
  if (type == type_decimal || type >= first_class_type) return ot_init_node_for_type(s, class_handle(group.id, type));
  if (type == type_any || type == type_void) return node_null(type_any);
  return node_empty(type);
}

// ---- Value objects

// The place is looked up at each use, since a script may have moved or ended the variable.
Place Value::place() {
  if (!owner) {
    context->refuse(u"it has used a value that doesn't exist");
    return Place();
  }
  if (ref) return {.node = referred_place(context->s, *ref), .value = this, .ref = ref};
  if (part.whole) return context->place(part);
  return {.node = &own, .value = this, .readonly = readonly};
}

// The new value is copied before the old one is freed, since both may be the same, and since freeing the old one may
// run a script.
void Value::take(OBDATA value) {
  const KeptValue kept(context->s, own_value(context->s, value));
  ot_free_out_node(context->s, own);
  own = kept.value;
  own.flags &= uint16_t(~flags_of_place);
  const bool is_object = own.is_class() && !own.is_array() && !own.is_enumerated();
  // `inside` tells the collector not to count this place as an outside one: it finds the object by Context::mark.
  if (is_object && own.object) own.object->addHolder(&own, Holder::inside);
}

void Value::clear_slowly() {
  if (handle) {
    context->handles.drop(*context->handles.find(handle));
    handle = 0;
  }
  ref = nullptr;
  part = {};
  ot_free_out_node(context->s, own);
  own = node_null(type_any);
}

// From here on are the functions that foreign code calls, perhaps on a thread of its own. Then they are refused if
// another thread is at work in the session.

// The class of the object that is there now, which may be a descendant of the declared one.
KXClass* Value::GetClass() {
  const ForeignTurn turn(*this);
  if (!turn) return nullptr;
  const OBDATA* const value = place().node;
  if (!value || !value->is_class()) return nullptr;
  const bool has_object = value->is_object() && value->object;
  const OBDATA typed = has_object ? node_of(value->object) : *value;
  return Context::handle(class_place(context->s, class_handle(typed.group, typed.type)));
}

uint16_t Value::GetType() {
  const ForeignTurn turn(*this);
  if (!turn) return KXT_VOID;
  const OBDATA* const value = place().node;
  return value ? value->type : uint16_t(type_void);
}

KXBool Value::IsArray() {
  const ForeignTurn turn(*this);
  if (!turn) return 0;
  const OBDATA* const value = place().node;
  return value && value->is_array();
}

KXBool Value::IsObject() { return GetType() >= first_class_type && !IsEnum(); }

KXBool Value::IsEnum() {
  const ForeignTurn turn(*this);
  if (!turn) return 0;
  const OBDATA* const value = place().node;
  if (!value) return false;
  if (value->is_array() && value->array) return value->array->empty.is_enumerated();
  return value->is_enumerated();
}

KXBool Value::IsByRef() {
  const ForeignTurn turn(*this);
  return turn && by_reference;
}

KXBool Value::IsNull() {
  const ForeignTurn turn(*this);
  if (!turn) return 0;
  const OBDATA* const value = place().node;
  return !value || value->is_null();
}

KXBool Value::IsReadOnly() {
  const ForeignTurn turn(*this);
  return turn && place().readonly;
}

int32_t Value::SetToNull() {
  const ForeignTurn turn(*this);
  if (!turn) return KXR_NO_RUNTIME;
  return store_null(*context, place());
}

// A value object keeps the first type that it gets, and so does a caller's variable of type any that it gives one. Once
// there is an object, it takes objects of any class.
int32_t Value::set(std::optional<OBDATA> value) {
  const Place where = place();
  const bool has_type = !part.whole && own.flags & flag_any;
  if (value && where && has_type) {
    OBDATA typed = *where.node;
    typed.flags &= uint16_t(~flag_any);
    const bool both_objects = typed.is_object() && value->is_object();
    if (!both_objects && !fits(*context, typed, *value)) {
      drop(*context, *value);
      return KXR_TYPE_MISMATCH;
    }
  }
  if (ref) own.flags |= flag_any;  // the variable keeps the type of this value
  return store(*context, where, value);
}

int32_t Value::SetStringText(const char16_t* text) {
  const ForeignTurn turn(*this);
  if (!turn) return KXR_NO_RUNTIME;
  if (context->wide()) return set(given(*context, text, type_string));
  return set(given(*context, reinterpret_cast<const char*>(text), type_string));
}

// Most values are numbers that already have this type, and these are read and written directly. Such a value has an
// owner, so its session hasn't ended.
template <uint16_t type, class T>
T Value::get_as() {
  if constexpr (std::is_integral_v<T>) {
    const SessionTurn turn(*session_use);
    if (turn && is_plain() && own.type == type && !(own.flags & (flag_null | flag_array))) return T(own.u);
  }
  const ForeignTurn turn(*this);
  if (!turn) return T();
  const Place where = place();
  if (where && where.node->is_null()) return T();
  return read<T>(*context, where, type);
}

template <uint16_t type, class T>
int32_t Value::set_as(T value) {
  if constexpr (std::is_arithmetic_v<T>) {
    const SessionTurn turn(*session_use);
    if (turn && is_plain() && !readonly && own.type == type && !own.is_array()) {
      own.u = number_node(value, type).u;
      own.flags &= uint16_t(~flag_null);
      return KXR_OK;
    }
  }
  const ForeignTurn turn(*this);
  if (!turn) return KXR_NO_RUNTIME;
  return set(given(*context, value, type));
}

#define KX_BOTH(Name, Type)                                      \
  Type Value::Get##Name() { return get_as<code::Name, Type>(); } \
  int32_t Value::Set##Name(Type value) { return set_as<code::Name>(value); }
KX_VALUE_TYPES_1(KX_BOTH)
KX_VALUE_TYPES_2(KX_BOTH)
KX_BOTH(Object, KXObject*)
#undef KX_BOTH

}  // namespace kx::extension
