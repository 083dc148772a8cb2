// The values of the script language and the arguments of calls, as native code gets them through kx/object_model.h.
#include "features/extension/model/model.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/types.h"

namespace kx::model {
namespace {

// The script type of each KXIKind, in the order of their numbers: KXI_UNKNOWN, KXI_ANY, KXI_HANDLE and so on.
constexpr uint16_t kind_types[] = {type_any,     type_any,      type_objhandle, type_character, type_integer,
                                   type_uint,    type_integer,  type_uint,      type_long,      type_ulong,
                                   type_decimal, type_real,     type_double,    type_boolean,   type_date,
                                   type_time,    type_datetime, type_string,    type_blob};

// A value of the script language, which keeps the type that it was made with.
class Value final : public NodeObject<KXIValue, KXIValueRuntime> {
 public:
  using NodeObject::NodeObject;

  KXRESULT IsNull(int32_t* out) override {
    const Turn turn(home);
    if (!turn || !s) return fail;
    return answer(out, node.is_null());
  }
  KXRESULT SetNull(int32_t null) override {
    const Turn turn(home);
    if (!turn || !s) return fail;
    const bool has_no_array = node.is_array() && !node.array;  // such a value can only be null
    if (!null && has_no_array) return fail;
    if (node.is_object()) ob_clear_instance_ref(s, &node);
    node.flags &= uint16_t(~flag_null);
    if (null) node.flags |= flag_null;
    return 0;
  }
  KXRESULT GetKind(int32_t* out) override {
    const Turn turn(home);
    if (!turn || !s) return fail;
    return answer(out, kind());
  }

  // The last number in each line is what a null value answers. GetUnsignedInteger() extends bit 15 like a sign, as
  // kx/object_model.h says.
  KXRESULT GetChar(char16_t* out) override { return get(type_character, out, char16_t(node.u), 127); }
  KXRESULT GetInteger(int32_t* out) override { return get(type_integer, out, int16_t(node.u), INT32_MAX); }
  KXRESULT GetUnsignedInteger(uint32_t* out) override { return get(type_uint, out, int16_t(node.u), UINT32_MAX); }
  KXRESULT GetInteger16(int16_t* out) override { return get(type_integer, out, node.u, INT16_MAX); }
  KXRESULT GetUnsignedInteger16(uint16_t* out) override { return get(type_uint, out, node.u, UINT16_MAX); }
  KXRESULT GetLong(int32_t* out) override { return get(type_long, out, node.u, INT32_MAX); }
  KXRESULT GetUnsignedLong(uint32_t* out) override { return get(type_ulong, out, node.u, UINT32_MAX); }
  KXRESULT GetReal(float* out) override { return get(type_real, out, node.real(), 1e37); }
  KXRESULT GetDouble(double* out) override { return get(type_double, out, node.d, 1e37); }
  KXRESULT GetBoolean(int32_t* out) override {
    const Turn turn(home);
    if (!turn || (!is(type_boolean) && !is(type_integer))) return fail;
    if (node.is_null()) return fail;
    return answer(out, uint16_t(node.u) != 0);
  }
  KXRESULT GetDecimal(KXIDecimal** out) override { return get_record(type_decimal, CreateKXIDecimalRuntime, out); }
  KXRESULT GetDate(KXIDate** out) override { return get_record(type_date, CreateKXIDateRuntime, out); }
  KXRESULT GetTime(KXITime** out) override { return get_record(type_time, CreateKXITimeRuntime, out); }
  KXRESULT GetDateTime(KXIDateTime** out) override { return get_record(type_datetime, CreateKXIDateTimeRuntime, out); }
  KXRESULT GetBlob(KXIBlob** out) override { return get_record(type_blob, CreateKXIBlobRuntime, out); }
  KXRESULT GetString(KXIString** out) override {
    const Turn turn(home);
    if (!turn || !is(type_string)) return fail;
    if (node.is_null()) return CreateKXIString(nullptr, out);
    return answer_text(out, kx::text_of(node));
  }
  KXRESULT GetObject(KXIInstance** out) override {
    const Turn turn(home);
    if (!turn || !s || !node.is_object()) return fail;
    return CreateKXIInstanceByID(for_native_code(node.object), session, out);
  }
  KXRESULT GetArray(KXIArray** out) override {
    const Turn turn(home);
    if (!turn || !s) return fail;
    return new_array(node, session, out);
  }

  KXRESULT SetChar(char16_t v) override { return set(node_character(v)); }
  KXRESULT SetInteger(int16_t v) override { return set(node_integer(v)); }
  KXRESULT SetUnsignedInteger(uint16_t v) override { return set(node_uint(v)); }
  KXRESULT SetInteger16(int16_t v) override { return set(node_integer(v)); }
  KXRESULT SetUnsignedInteger16(uint16_t v) override { return set(node_uint(v)); }
  KXRESULT SetLong(int32_t v) override { return set(node_long(v)); }
  KXRESULT SetUnsignedLong(uint32_t v) override { return set(node_ulong(v)); }
  KXRESULT SetReal(float v) override { return set(node_real(v)); }
  KXRESULT SetDouble(double v) override { return set(node_double(v)) < 0 ? fail : 1; }  // callers know 1 as success
  KXRESULT SetBoolean(int32_t v) override {
    const Turn turn(home);
    if (!turn) return fail;
    if (is(type_integer)) return set(node_integer(v != 0));
    return set(node_boolean(v));
  }
  KXRESULT SetDecimal(KXIDecimal* v) override { return set_record<KXIDecimalRuntime>(type_decimal, v); }
  KXRESULT SetDate(KXIDate* v) override { return set_record<KXIDateRuntime>(type_date, v); }
  KXRESULT SetTime(KXITime* v) override { return set_record<KXITimeRuntime>(type_time, v); }
  KXRESULT SetDateTime(KXIDateTime* v) override { return set_record<KXIDateTimeRuntime>(type_datetime, v); }
  KXRESULT SetBlob(KXIBlob* v) override { return set_record<KXIBlobRuntime>(type_blob, v); }
  KXRESULT SetString(KXIString* v) override {
    const Turn turn(home);
    if (!turn || !v || !takes(type_string)) return fail;
    const auto text = text_of(v);
    if (!text) return set(node_null(type_string));
    return set(node_string(s, *text));
  }
  KXRESULT SetObject(KXIInstance* instance) override {
    const auto inner = query<KXIInstanceRuntime>(instance);
    const Turn turn(home);
    if (!turn || !s || !node.is_object() || !inner) return fail;
    int32_t here = 0;
    if (inner->IsInRuntime(for_native_code(s), &here) < 0 || !here) return fail;
    KXIRuntimeInstance* given = nullptr;
    if (inner->GetRuntimeInstance(&given) < 0) return fail;
    OB_OBJECT_BASE* const object = own_type(given);  // null: the value becomes a null object of the topmost class
    const OB_RUNTIME_CLASS* const type = object ? object->getClassInfo() : nullptr;
    if (type) set_node(node_object(object, type->id, type->group->id));
    else set_node(node_object(object, ids::type::fluxobject, s->typedef_group_id));
    return 0;
  }
  KXRESULT SetArray(KXIArray* array) override {
    const Turn turn(home);
    if (!turn) return fail;
    const OBDATA* const given = node.is_array() ? node_of(array, s) : nullptr;
    if (!given) return fail;
    set_node(*given);
    return 0;
  }

  // Copies only between values of one kind, except that a boolean also takes an integer. A value of the kind "any"
  // takes nothing, and becomes null.
  KXRESULT CopyFrom(KXIValue* other) override {
    const Turn turn(home);
    if (!turn) return fail;
    const OBDATA* const given = node_of(other, s);
    const int32_t own_kind = kind();
    if (!given || own_kind == KXI_HANDLE) return fail;
    const bool has_no_kind = own_kind == KXI_UNKNOWN || own_kind == KXI_ANY;
    if (has_no_kind) {
      set_node(node_null(type_any));
      return fail;
    }
    if (own_kind == KXI_BOOLEAN) {
      int32_t truth = 0;
      if (other->GetBoolean(&truth) < 0) return fail;
      return SetBoolean(truth);
    }
    if (kind_of(*given) != own_kind) return fail;
    set_node(*given);
    return own_kind == KXI_DOUBLE;  // 1 is a success, as in SetDouble
  }
  KXRESULT Clone(KXIValue** out) override {
    const Turn turn(home);
    if (!turn || !s) return nothing(out);
    return new_value(node, session, out);
  }

 private:
  static int32_t kind_of(const OBDATA& value) {
    if (value.is_array()) return KXI_ARRAY;
    if (value.is_object()) return KXI_OBJECT;
    // The search passes over KXI_UNKNOWN, which has type_any as well.
    const auto found = std::find(kind_types + KXI_ANY, std::end(kind_types), value.type);
    if (found == std::end(kind_types)) return KXI_UNKNOWN;
    return int32_t(found - kind_types);
  }
  int32_t kind() const { return kind_of(node); }
  bool is(uint16_t type) const { return s && !node.is_array() && node.type == type; }
  bool takes(uint16_t type) const { return is(type) || is(type_any); }

  template <class T, class V, class N>
  KXRESULT get(uint16_t type, T* out, V value, N if_null) {
    const Turn turn(home);
    if (!turn || !is(type)) return fail;
    if (node.is_null()) return answer(out, if_null);
    return answer(out, value);
  }
  // Answers an object around a copy of the value's record: a decimal, a blob, a date or time. If the value is null, the
  // object has no record. `make` gives the new object by its interface for the runtime, `Access`. The caller gets the
  // object by its interface for native code, `Main`.
  template <class Record, class Access, class Main>
  KXRESULT get_record(uint16_t type, KXRESULT (*make)(const Record*, Access**), Main** out) {
    alignas(16) static constexpr uint8_t zeros[16] = {};  // the record of a decimal 0, and of an empty blob
    const Turn turn(home);
    if (!turn || !is(type)) return fail;
    const bool is_date = type == type_date || type == type_time || type == type_datetime;
    const DateTime date = is_date ? datetime_normal(date_of(node)) : DateTime();
    const void* record = zeros;
    if (node.is_null()) record = nullptr;
    else if (is_date) record = &date;
    else if (node.p) record = node.p;
    Held<Access> made;
    make(static_cast<const Record*>(record), made.out());
    return share<Main>(out, query<Main>(made), /*absent=*/fail);
  }

  KXRESULT set(OBDATA value) {
    const Turn turn(home);
    if (!turn || !takes(value.type)) return fail;
    ot_free_out_node(s, node);
    node = value;
    if (value.type == type_decimal) node.flags |= places_mask;  // with as many decimal places as the number has
    return 0;
  }
  // Takes a copy of the record that another object has: a blob, a decimal or a date.
  template <class Access>
  KXRESULT set_record(uint16_t type, KXIUnknown* object) {
    const Turn turn(home);
    const auto access = query<Access>(object);
    const void* record = nullptr;
    if (!turn || !takes(type) || !access || access->GetRecord(&record) < 0) return fail;
    if (!record) return set(node_null(type));
    if (type == type_blob) {
      const OBDATA theirs = node_blob(static_cast<uint8_t*>(const_cast<void*>(record)));
      return set(node_blob(s, bytes_of(theirs)));
    }
    if (type == type_decimal) return set(node_decimal(s, *static_cast<const Decimal*>(record)));
    // A date has no time, and a time no date.
    DateTime date = *static_cast<const DateTime*>(record);
    if (type == type_date) date.hour = DateTime::no_time;
    if (type == type_time) date.year = DateTime::no_date;
    return set(node_date(s, datetime_normal(date), type));
  }
};

// A value and how it is passed to a function.
class Argument final : public Counted<KXIArgument> {
 public:
  Argument(KXIValue* value, int32_t mode) : value_(value), mode_(mode) {}
  KXRESULT GetValue(KXIValue** out) override { return share<KXIValue>(out, value_); }
  KXRESULT SetValue(KXIValue* value) override {
    if (!value || mode_ == KXI_READ_ONLY) return fail;
    if (mode_ == KXI_BY_VALUE) return value_->CopyFrom(value);
    value_ = value;
    return 0;
  }
  KXRESULT GetMode(int32_t* out) override { return answer(out, mode_); }
  KXRESULT GetSession(KXISession** out) override { return value_->GetSession(out); }
  KXRESULT Clone(KXIArgument** out) override {
    Held<KXIValue> copy;
    if (value_->Clone(copy.out()) < 0) return nothing(out);
    return create<Argument>(out, copy, mode_);
  }

 private:
  Held<KXIValue> value_;
  const int32_t mode_;
};

}  // namespace

uint16_t type_of_kind(int32_t kind) {
  const bool is_simple = kind >= KXI_CHAR && kind <= KXI_BLOB;
  return is_simple ? kind_types[kind] : uint16_t(type_void);
}

KXRESULT new_value(const OBDATA& node, KXISession* session, KXIValue** out) {
  return create_in<Value>(session, out, node, session);
}

OBDATA* node_of(KXIValue* given, ObThis* s) {
  auto* const value = dynamic_cast<Value*>(given);
  if (!s || !value || value->s != s) return nullptr;
  return &value->node;
}

// Simple types have to be the same. An object's class may descend from the target's class. An array gets the bounds and
// the type of its new place.
bool assign(ObThis* s, OBDATA& target, const OBDATA& value) {
  OBDATA copy = node_borrowed(value);
  // A variable of type any gets the type of its value. Then only flag_any tells how it was declared.
  const bool is_any_itself = target.type == type_any && !target.is_array();
  const bool takes_any = target.flags & flag_any || is_any_itself;
  const bool takes_null = value.is_null() && !target.is_array();
  if (takes_any || takes_null) {
    ot_set_lvalue(s, target, copy);
    return true;
  }

  // A number becomes an enumerated value if the target is enumerated. Otherwise target and value have to be of one
  // sort.
  const bool has_whole_type = value.type == type_integer || value.type == type_long;
  const bool is_whole_number = has_whole_type && !value.is_array();
  if (target.is_enumerated() && is_whole_number) copy = node_enumerated(uint16_t(value.u), target.type, target.group);
  if (copy.is_array() != target.is_array()) return false;
  if (copy.is_enumerated() != target.is_enumerated()) return false;
  if (copy.type == type_any) return false;
  const bool types_differ = ot_check_types(s, DeclaredType(target), DeclaredType(copy)) != 0;
  if (types_differ) return false;

  if (target.is_array()) {
    if (!copy.array) return false;
    const auto bounds = target.array ? target.array->bounds() : std::span<ArrayBound>();
    ScriptArray* const converted = array_converted_to(s, copy, class_handle(target.group, target.type), bounds);
    if (!converted) return false;
    copy = node_array(converted, target.type, target.group);
  }
  if (!copy.is_object()) {
    ot_set_lvalue(s, target, copy);
    return true;
  }
  if (copy.object && !object_is_a(s, copy.object, class_handle(target.group, target.type))) return false;
  ot_assign_obinst_checked(s, target, copy.object);
  return true;
}

}  // namespace kx::model

using namespace kx;
using namespace kx::model;

// A value without contents: null, except for a boolean.
KXRESULT CreateKXIValue(int32_t kind, KXISession* session, KXIValue** out) {
  const Turn turn(home_of(session));
  const ObThis* const s = turn ? runtime_of(session) : nullptr;
  if (!s || kind < 0 || kind == KXI_HANDLE || kind > KXI_ARRAY) return nothing(out);
  switch (kind) {
    case KXI_ARRAY: return new_value(node_array(nullptr, type_any), session, out);
    case KXI_OBJECT: return new_value(node_object(nullptr, ids::type::fluxobject, s->typedef_group_id), session, out);
    case KXI_BOOLEAN: return new_value(node_boolean(false), session, out);
    default: return new_value(node_null(kind_types[kind]), session, out);
  }
}

KXRESULT CreateKXIValueRuntime(KXINode* node, KXISession* session, KXIValueRuntime** out) {
  if (!node) return nothing(out);
  return create_in<Value>(session, out, *own_type(node), session);
}

KXRESULT CreateKXIArgument(KXIValue* value, int32_t mode, KXIArgument** out) {
  if (!value) return nothing(out);
  Held<KXIValue> own = value;
  if (mode == KXI_BY_VALUE && value->Clone(own.out()) < 0) return nothing(out);
  return create<Argument>(out, own, mode);
}
