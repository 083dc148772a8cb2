// Script values as VARIANTs, and back. Both kinds of array keep their items in the same order.
#include "features/ole/client/dispatcher.h"
#include "features/ole/server/server.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/types.h"

namespace kx::ole {
namespace {

constexpr int deepest = 100;  // arrays within arrays

bool is_date(uint16_t type) { return type == type_date || type == type_time || type == type_datetime; }
bool is_bytes(const VARIANT& v) { return v.vt == (VT_ARRAY | VT_UI1); }
// The handle of a simple type or a built-in class.
OB_CLASS_HNDL handle_of(ObThis* s, uint16_t type) {
  return class_handle(type < first_class_type ? no_group : s->typedef_group_id, type);
}
bool is_enumeration(ObThis* s, const DeclaredType& type) {
  if (type.type < first_class_type) return false;
  return ot_type_node_flags(s, class_handle(type.group, type.type)) & flag_enumerated;
}

// ---- From scripts to components

std::optional<Variant> variant_of(ObThis*, const OBDATA&, bool wrap, int depth);

std::optional<Variant> object_variant(ObThis* s, OB_OBJECT_BASE* object, bool wrap) {
  if (!object) return Variant::of_type(VT_DISPATCH);
  const std::shared_ptr<Dispatcher> dispatcher = dispatcher_of(s, object);
  if (dispatcher) return Variant(dispatcher->object());
  if (is_a(s, object, ids::type::resultset)) {
    Ref<IDispatch> rows;
    if (FAILED(KXADO_ResultSetToDispatch(s, object, rows.out()))) return {};
    return Variant(rows);
  }
  Session* const session = session_of(s);  // null if this runtime works for no client
  const bool is_of_another_session = object->isNonLocal();
  if (wrap && session && !is_of_another_session) return Variant(session->WrapobInst(object));
  return Variant::of_type(VT_NULL);
}

// An array of type any becomes an array of objects if it has nothing but components.
VARTYPE element_type(ObThis* s, const ScriptArray& array) {
  if (array.empty.is_enumerated()) return VT_I2;  // `empty`: what each new item begins as
  if (array.empty.is_class()) return VT_DISPATCH;
  if (array.item_type() == type_blob) return VT_VARIANT;  // each is an array itself
  if (array.item_type() != type_any) return KXOLE_TypeToVarType(array.item_type());
  if (array.count == 0) return VT_VARIANT;
  for (uint32_t i = 0; i < array.count; ++i) {
    const OBDATA& item = *array.at(i);
    const bool is_component = item.is_object() && is_a(s, item.object, ids::type::oleobject);
    if (!is_component) return VT_VARIANT;
  }
  return VT_DISPATCH;
}

// VARIANTs count subscripts from 0, whatever the script's array begins with.
std::optional<Variant> array_variant(ObThis* s, const ScriptArray& array, bool wrap, int depth) {
  std::vector<SAFEARRAYBOUND> bounds;
  for (const ArrayBound& bound : ob_get_array_info(array)) bounds.push_back({uint32_t(bound.extent()), 0});
  Variant made(SafeArrayCreate(element_type(s, array), uint32_t(bounds.size()), bounds.data()));
  if (!made.parray || depth > deepest) return {};
  for (uint32_t i = 0; i < std::min(array.count, made.parray->cElements); ++i) {
    std::optional<Variant> item = variant_of(s, *array.at(i), wrap, depth + 1);
    if (!item || FAILED(com::set_element(*made.parray, i, std::move(*item)))) return {};
  }
  return made;
}

// Nothing for a value that components can't have.
std::optional<Variant> variant_of(ObThis* s, const OBDATA& value, bool wrap, int depth) {
  if (value.is_reference()) {
    const OBDATA* const place = value.ref ? referred_place(s, *value.ref) : nullptr;
    if (!place) return {};
    return variant_of(s, *place, wrap, depth);
  }
  if (value.is_null()) return Variant::of_type(VT_NULL);
  if (value.is_array()) {
    if (!value.array) return Variant::of_type(VT_NULL);
    return array_variant(s, *value.array, wrap, depth);
  }
  if (value.is_enumerated()) return Variant::of_type(VT_I2, uint16_t(value.u));
  if (value.is_object()) return object_variant(s, value.object, wrap);
  switch (value.type) {
    case type_void:
    case type_any: return Variant();
    case type_boolean: return Variant::boolean(uint16_t(value.u));
    case type_decimal: return Variant(ot_get_double_value(value));
    case type_string: return Variant(text_of(value));
    case type_blob: return Variant::bytes(bytes_of(value));
    case type_date: return Variant(com::ole_date(date_of(value), DateKind::date), VT_DATE);
    case type_time: return Variant(com::ole_date(date_of(value), DateKind::time), VT_DATE);
    case type_datetime: return Variant(com::ole_date(date_of(value), DateKind::datetime), VT_DATE);
    case type_character:
      if (uint16_t(value.u) > 0xFF) return {};  // it would arrive as another character
      break;
  }
  // All other types have the same bits on both sides. Of a type that components don't have, only 0 can go, as a null.
  const VARTYPE type = KXOLE_TypeToVarType(value.type);
  if (type == VT_NULL && value.u) return {};
  return Variant::of_type(type, value.i);
}

// ---- From components to scripts

// An object from outside. If it is an object of this runtime that comes back, the script gets that object again;
// otherwise it gets an oleobject.
std::optional<OBDATA> object_value(ObThis* s, IDispatch* given) {
  if (!given) return node_object(nullptr, ids::type::fluxobject, s->typedef_group_id);  // the ancestor of all classes
  OB_OBJECT_BASE* const own = script_object_behind(s, given);
  if (own) return node_of(own);
  OB_OBJECT_BASE* const made = create_oleobject(s, given);
  if (!made) return {};
  return node_of(made);
}

// Nothing when `convert` has no value for an element; the array is freed then.
template <class Convert>
std::optional<OBDATA> filled(ObThis* s, ScriptArray* array, const SAFEARRAY& from, Convert&& convert) {
  if (!array) return {};
  OBDATA made = node_array(array, array->item_type(), array->empty.group);
  made.flags |= array->empty.flags & places_mask;  // decimals keep all their places
  for (uint32_t i = 0; i < from.cElements; ++i) {
    const std::optional<OBDATA> item = convert(com::element(from, i));
    if (item) ot_set_lvalue(s, *array->at(i), *item, /*check_class=*/true);
    if (!item || s->engine.pending_exception) {
      ot_free_out_node(s, made);
      return std::nullopt;
    }
  }
  return made;
}

// Without bounds, the array begins with `count` items and can grow.
ScriptArray* new_array(ObThis* s, OB_CLASS_HNDL item, std::span<const ArrayBound> bounds, uint32_t count) {
  const uint16_t flags = ot_type_node_flags(s, item);
  if (bounds.empty()) return ot_array_create_unbounded(s, item, flags, count);
  return ot_array_create_bounded(s, item, flags, bounds);
}

// Without elements the array becomes an unbounded one.
std::optional<OBDATA> array_value(ObThis* s, const SAFEARRAY& from) {
  thread_local int depth = 0;  // of the arrays that are being made around this one
  const uint16_t type = KXOLE_VarTypeToType(from.vt);
  if (!type || depth > deepest) return {};
  std::vector<ArrayBound> bounds;
  const size_t dimensions = from.cElements ? from.cDims : 0;
  for (const SAFEARRAYBOUND& bound : std::span(from.rgsabound, dimensions)) {
    const int64_t last = bound.lLbound + int64_t(bound.cElements) - 1;
    bounds.push_back({bound.lLbound, int32_t(last)});
  }
  const DeclaredType item(type, handle_group(handle_of(s, type)));
  ++depth;
  const auto made = filled(s, new_array(s, handle_of(s, type), bounds, /*count=*/0), from,
                           [&](const VARIANT& v) { return value_for_place(s, v, item); });
  --depth;
  return made;
}

std::optional<OBDATA> array_for_place(ObThis* s, const VARIANT& v, const DeclaredType& place,
                                      std::span<const ArrayBound> bounds) {
  if (!(v.vt & VT_ARRAY) || !v.parray) return {};
  const uint32_t count = v.parray->cElements;
  uint64_t room = 1;
  for (const ArrayBound& bound : bounds) room *= bound.extent();
  if (!bounds.empty() && count > 0 && count != room) return {};
  const auto convert = [&](const VARIANT& item) { return value_for_place(s, item, {place.type, place.group}); };
  return filled(s, new_array(s, class_handle(place.group, place.type), bounds, count), *v.parray, convert);
}

}  // namespace

uint16_t KXOLE_VarTypeToType(VARTYPE type) {
  // clang-format off
  switch (type) {
    case VT_EMPTY: case VT_NULL: case VT_VARIANT: return type_any;
    case VT_I2: return type_integer;
    case VT_I4: case VT_INT: case VT_ERROR: return type_long;
    case VT_I8: case VT_UI8: return type_longlong;
    case VT_R4: return type_real;
    case VT_R8: case VT_CY: return type_double;
    case VT_DATE: return type_datetime;
    case VT_BSTR: case VT_LPSTR: case VT_LPWSTR: return type_string;
    case VT_DISPATCH: return ids::type::oleobject;
    case VT_BOOL: return type_boolean;
    case VT_I1: case VT_UI1: return type_character;
    case VT_UI2: return type_uint;
    case VT_UI4: case VT_UINT: return type_ulong;
    default: return 0;
  }
  // clang-format on
}

VARTYPE KXOLE_TypeToVarType(uint16_t type) {
  // clang-format off
  switch (type) {
    case type_integer: case type_uint: return VT_I2;
    case type_long: case type_ulong: return VT_I4;
    case type_longlong: return VT_I8;
    case type_real: return VT_R4;
    case type_double: case type_decimal: return VT_R8;
    case type_string: return VT_BSTR;
    case type_boolean: return VT_BOOL;
    case type_any: return VT_VARIANT;
    case type_blob: case type_character: return VT_UI1;
    case type_date: case type_time: case type_datetime: return VT_DATE;
    case ids::type::oleobject: case ids::type::oletxnobject: case ids::type::resultset: case ids::type::adoresultset:
      return VT_DISPATCH;
    default: return VT_NULL;
  }
  // clang-format on
}

std::optional<Variant> KXOLE_ObDataToVariant(ObThis* s, const OBDATA& value, bool wrap) {
  return variant_of(s, value, wrap, /*depth=*/0);
}

std::optional<OBDATA> KXOLE_VariantToObData(ObThis* s, const VARIANT& given, BytesAs bytes) {
  const VARIANT v = com::dereferenced(given);
  const bool lacks_its_array = v.vt & VT_ARRAY && !v.parray;
  if (com::is_nothing(v) || lacks_its_array) return node_object(nullptr, ids::type::oleobject, s->typedef_group_id);
  if (is_bytes(v) && bytes == BytesAs::blob)
    return node_blob(s, {static_cast<uint8_t*>(v.parray->pvData), v.parray->cElements});
  if (v.vt & VT_ARRAY) return array_value(s, *v.parray);
  // Unsigned numbers become signed ones with the same bits. A variable for unsigned numbers turns them back.
  // clang-format off
  switch (v.vt) {
    case VT_I1: return node_integer(v.cVal);
    case VT_UI1: return node_character(v.bVal);
    case VT_I2: case VT_UI2: return node_integer(v.iVal);
    case VT_I4: case VT_UI4: case VT_INT: case VT_UINT: case VT_ERROR: return node_long(v.lVal);
    case VT_I8: case VT_UI8: return node_longlong(v.llVal);
    case VT_R4: return node_real(v.fltVal);
    case VT_R8: return node_double(v.dblVal);
    case VT_CY: return node_double(double(v.cyVal) / 10000);  // money, with four places
    case VT_BOOL: return node_boolean(v.boolVal);
    case VT_DISPATCH: return object_value(s, v.pdispVal);
  }
  // clang-format on
  if (v.vt == VT_BSTR) return node_string(s, v.bstrVal ? v.bstrVal : u"");
  if (v.vt == VT_UNKNOWN) {
    const std::optional<Variant> object = com::converted(v, VT_DISPATCH);
    if (!object) return {};
    return object_value(s, object->pdispVal);
  }
  if (v.vt != VT_DATE) return {};
  const std::optional<DateTime> moment = com::from_ole_date(v.date);
  if (!moment) return {};
  return node_date(s, *moment, type_datetime);
}

std::optional<OBDATA> value_for_place(ObThis* s, const VARIANT& given, const DeclaredType& place,
                                      std::span<const ArrayBound> bounds) {
  const VARIANT v = com::dereferenced(given);
  if (place.array) return array_for_place(s, v, place, bounds);
  if (place.type == type_any) return KXOLE_VariantToObData(s, v, BytesAs::blob);
  if (com::is_nothing(v)) {
    OBDATA null = ot_init_node_for_type(s, class_handle(place.group, place.type));
    null.flags |= flag_null;
    return null;
  }
  if (place.type == type_blob) {
    if (!is_bytes(v)) return {};
    return KXOLE_VariantToObData(s, v, BytesAs::blob);
  }

  // This converts numbers, texts and dates into each other.
  const bool enumerated = is_enumeration(s, place);
  const bool object = place.type >= first_class_type && !enumerated;
  VARTYPE wanted = KXOLE_TypeToVarType(place.type);
  if (object) wanted = VT_DISPATCH;
  if (enumerated) wanted = VT_I2;
  // Outside, a uint is a VT_I2 and a ulong a VT_I4. Large unsigned values wouldn't fit into these, so they stay
  // unsigned.
  if (place.type == type_uint && v.vt == VT_UI2) wanted = VT_UI2;
  if (place.type == type_ulong && v.vt == VT_UI4) wanted = VT_UI4;
  const std::optional<Variant> fit = com::converted(v, wanted);
  if (!fit) return {};

  if (enumerated) return node_enumerated(fit->uiVal, place.type, place.group);
  if (place.type == ids::type::resultset && fit->pdispVal) {
    OB_OBJECT_BASE* const rows = KXADO_CreateResultSetFromDISPATCH(s, fit->pdispVal);
    if (!rows) return {};
    return node_of(rows);
  }
  std::optional<OBDATA> value = KXOLE_VariantToObData(s, *fit, BytesAs::characters);
  if (!value || !is_date(place.type)) return value;
  DateTime& moment = *value->date;
  if (place.type == type_date) moment = {.year = moment.year, .month = moment.month, .day = moment.day};
  if (place.type == type_time) {  // the day becomes 1900-01-01: years count from 1900, and months from 0
    moment.year = 0;
    moment.month = 0;
    moment.day = 1;
  }
  value->type = place.type;
  return value;
}

}  // namespace kx::ole
