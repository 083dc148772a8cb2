// The session as extensions see it, once for UTF-16 and once for multibyte text. This file only converts texts and
// calls the functions in operations.h and places.h, which do the work.
#include "features/extension/modules/module.h"
#include "features/extension/session/operations.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/typedef/ids/types.h"

namespace kx::extension {
namespace {

// The class has no state of its own besides `c`. The UTF-16 and the multibyte session of one
// Context therefore share their handles, frames, references, properties and the pending exception:
// what one of them sets, the other sees. `Char` matters only where a text comes in, through
// wide_text(), or goes out, through GetString(), lasting() and lent().
template <class Char>
class CKX_Session final : public KXSessionOf<Char> {
 public:
  explicit CKX_Session(Context& context) : c(context) {}
  Context& c;  // nearly every function here hands this on, so its name is short

  // Only the host ends the session, and not while scripts of the session run. For all other callers, this only ends the
  // values of the frame.
  void Release() override {
    // When `frame` is back at the start of `frames`, no script is on the engine's stack.
    const bool scripts_run = c.s->engine.frame != c.s->engine.frames;
    // One of the three conditions is enough to keep the session: it isn't the host's, an
    // extension's function is being called, or a script is running. Code further up the stack
    // would still use the session in the last two cases.
    if (!c.of_host || c.call() || scripts_run) return c.renew_frame();
    end_host_session(c);
  }

  // ---- Groups, classes and methods

  KXGroup* GetSystemGroup() override { return Context::handle(c.s->typedef_group); }
  KXGroup* GetCurrGroup() override {
    // During a call the current group is that of the call. Without a call, or when the call has no
    // group, it is the application's.
    if (c.call() && c.call()->group) return Context::handle(c.call()->group);
    return application_group(c);
  }
  KXGroup* FindGroup(const Char* name, int32_t kind) override { return find_group(c, wide_text(name), kind); }
  KXClass* FindClass(KXGroup* group, const Char* name) override { return find_class(c, group, wide_text(name)); }
  KXClass* FindClassByClassID(KXGroup* handle, uint16_t id) override {
    OB_GROUP_DATA* const group = c.group(handle);
    if (!group) return nullptr;
    return Context::handle(class_place(c.s, group, id));
  }
  KXClass* GetClass(KXObject* object) override { return Context::handle(class_of(c.object(object))); }
  // An empty name comes out of lasting() as a null pointer, not as an empty text.
  const Char* GetClassName(KXClass* type) override { return lasting(c.type(type).name()); }
  KXClass* GetSuperclass(KXClass* handle) override {
    const ClassPlace type = c.type(handle);
    if (!type) return nullptr;
    return Context::handle(ob_get_parent_class(c.s, type));
  }
  KXClass* GetSystemClass(KXClass* handle) override {
    const ClassPlace type = c.type(handle);
    if (!type) return nullptr;
    return Context::handle(ob_get_ancestor_system_class(c.s, type));
  }
  KXBool IsAutoInstantiate(KXClass* handle) override {
    const ClassPlace type = c.type(handle);
    return type && type.entry->descriptor.autoinstantiate();
  }
  KXId GetMethodID(KXClass* type, const Char* name, int32_t event, const Char* signature, KXBool public_only) override {
    if (!name || !signature) return KX_NO_ID;
    return find_method(c, type, wide_text(name), event, wide_text(signature), public_only);
  }
  KXId GetMethodIDByArgTypes(KXClass* type, const Char* name, int32_t event, const Char* types) override {
    return find_method_by_types(c, type, wide_text(name), event, wide_text(types));
  }
  KXId GetEventID(KXClass* type, const Char* event) override { return find_event(c, type, wide_text(event)); }
  int32_t GetEnumItemValue(const Char* type, const Char* name) override {
    return enum_value(c, wide_text(type), wide_text(name));
  }
  const Char* GetEnumItemName(const Char* type, int32_t value) override {
    return lasting(enum_name(c, wide_text(type), value));
  }

  // ---- Objects and frames

  KXObject* NewObject(KXClass* type) override { return new_object(c, type); }
  // Local and global references differ only in the list that they are counted in, so a reference
  // has to be removed by the function of the same kind that added it.
  void AddLocalRef(KXObject* object) override { c.add_reference(c.local_references(), object); }
  void RemoveLocalRef(KXObject* object) override { c.remove_reference(c.local_references(), object); }
  void AddGlobalRef(KXObject* object) override { c.add_reference(c.global_references, object); }
  void RemoveGlobalRef(KXObject* object) override { c.remove_reference(c.global_references, object); }
  int32_t PushLocalFrame() override { return c.push_frame(); }
  void PopLocalFrame() override { c.pop_frame(); }
  KXBool IsNativeObject(KXObject* object) override { return GetNativeInterface(object) != nullptr; }
  IKX_Object* GetNativeInterface(KXObject* handle) override {
    const OB_OBJECT_BASE* const object = c.object(handle);
    // c.native() is asked only about an object that exists. A handle without an object and an
    // object without a native part both give null, which IsNativeObject() relies on.
    const NativeObject* const native = object ? c.native(object) : nullptr;
    return native ? native->object : nullptr;
  }
  KXObject* NewProxyObject(KXClass* type) override { return c.give_to_frame(new_proxy(c, c.type(type))); }
  int32_t SetProxyNativeObject(KXObject* proxy, IKX_Marshaler* native) override {
    set_marshaler(c, c.object(proxy), native);
    return 1;
  }
  IKX_Marshaler* GetProxyNativeObject(KXObject* proxy) override { return marshaler_of(c.object(proxy)); }

  // ---- Calls

  int32_t InitCallInfo(KXClass* type, KXId method, KXCallInfo* info) override {
    return init_call(c, type, method, info);
  }
  // Ends what init_call() has set up. Between the two, the Add...Argument functions put values
  // into `info`, and the Invoke functions read it through c.list().
  void FreeCallInfo(KXCallInfo* info) override { free_call(c, info); }
  int32_t InvokeClassFunction(KXClass* type, KXId method, KXCallInfo* info) override {
    return invoke(c, c.type(type), /*object=*/nullptr, method, c.list(info));
  }
  int32_t InvokeObjectFunction(KXObject* handle, KXId method, KXCallInfo* info) override {
    // The class is the one the object has at run time, so the id is applied to that class and not
    // to one the caller names. If the handle has no object, invoke() gets a null object and an
    // empty class, and the status for that case is its to decide.
    OB_OBJECT_BASE* const object = c.object(handle);
    return invoke(c, class_of(object), object, method, c.list(info));
  }
  int32_t TriggerEvent(KXObject* object, KXId event, KXCallInfo* info) override {
    // Events take the same way as methods; an id from GetEventID() and one from GetMethodID() are
    // both good for invoke().
    return InvokeObjectFunction(object, event, info);
  }
  KXBool HasExceptionThrown() override { return c.s->engine.pending_exception != nullptr; }
  KXObject* GetException() override { return c.handle(c.s->engine.pending_exception); }
  // The engine has one slot for a pending exception. Setting it to null clears it, and
  // HasExceptionThrown() then answers false.
  void ClearException() override { set_exception(c, nullptr); }
  void ThrowException(KXObject* handle) override {
    OB_OBJECT_BASE* const object = c.object(handle);
    if (!object) return;
    // The order of the tests counts: object_is_a() is asked only about a local object. A refused
    // object never gets to set_exception().
    if (object->isNonLocal() || !object_is_a(c.s, object, class_handle(no_group, ids::type::throwable)))
      return c.refuse(u"it has thrown an object that isn't a throwable");
    set_exception(c, object);
  }
  KXBool ProcessMessage() override { return process_message(c); }

  // ---- The typed families: a function for each type of value

#define KX_GET(Name, Type)                                                    \
  Type Get##Name##Field(KXObject* object, KXId id, KXBool* null) override {   \
    return read<Type>(c, field_place(c, object, id), code::Name, null);       \
  }                                                                           \
  Type Get##Name##SharedVar(KXGroup* group, KXId id, KXBool* null) override { \
    return read<Type>(c, variable_place(c, group, id), code::Name, null);     \
  }                                                                           \
  Type Get##Name##GlobalVar(KXId id, KXBool* null) override {                 \
    return Get##Name##SharedVar(application_group(c), id, null);              \
  }
// For a null argument the value is first replaced by the zero of its type, so a handle or text
// that came along with `null` isn't looked at. add_argument() gets the flag as well, since the
// zero of a number can't tell that it is null. For shared variables the place is looked up in a
// statement of its own, so that nothing comes between given() and store(), as given_handle()
// demands.
#define KX_SET(Name, Type)                                                          \
  int32_t Add##Name##Argument(KXCallInfo* info, Type value, KXBool null) override { \
    if (null) value = {};                                                           \
    return add_argument(c, info, given(c, value, code::Name), null);                \
  }                                                                                 \
  int32_t Set##Name##Field(KXObject* object, KXId id, Type value) override {        \
    return store_field(c, object, id, given(c, value, code::Name));                 \
  }                                                                                 \
  int32_t Set##Name##SharedVar(KXGroup* group, KXId id, Type value) override {      \
    const Place place = variable_place(c, group, id);                               \
    return store(c, place, given(c, value, code::Name));                            \
  }                                                                                 \
  int32_t Set##Name##GlobalVar(KXId id, Type value) override {                      \
    return Set##Name##SharedVar(application_group(c), id, value);                   \
  }
// The place is asked for without `grow`, so reading leaves the array as long as it is. If there is
// no such place, read() gives the zero of the type and sets `*null`: GetLongArrayItem() answers 0,
// and only `null` tells this from a stored 0.
#define KX_GET_ITEM(Name, Type)                                                            \
  Type Get##Name##ArrayItem(KXArray* array, const int32_t* index, KXBool* null) override { \
    return read<Type>(c, item_place(c, array, index), code::Name, null);                   \
  }
#define KX_SET_ITEM(Name, Type)                                                             \
  int32_t Set##Name##ArrayItem(KXArray* array, const int32_t* index, Type value) override { \
    return store_item(c, array, index, given(c, value, code::Name));                        \
  }
  // Each list calls the given macro once for every pair of a name and a C++ type. With the name
  // Long, KX_SET makes AddLongArgument, SetLongField, SetLongSharedVar and SetLongGlobalVar, all
  // with code::Long. A name in a list thus needs a constant in namespace `code`, and `override`
  // makes the compiler reject a function that the interface doesn't have.
  KX_GETTERS(KX_GET)
  KX_SETTERS(KX_SET)
  KX_ITEM_GETTERS(KX_GET_ITEM)
  KX_ITEM_SETTERS(KX_SET_ITEM)

  // ---- Fields and variables

  KXId GetFieldID(KXClass* type, const Char* name) override { return find_field(c, type, wide_text(name)); }
  // This asks the class, without an object, so the answer is the declared type and can't depend on
  // what a field holds at the moment. The same goes for IsFieldArray() and IsFieldObject().
  uint16_t GetFieldType(KXClass* type, KXId id) override { return declared_field(c, type, id).type; }
  uint32_t GetNumOfFields(KXClass* handle) override {
    const ClassPlace type = c.type(handle);
    if (!type) return 0;
    return uint32_t(type.entry->image.size());
  }
  const Char* GetFieldName(KXClass* type, KXId id) override { return lasting(field_name(c, type, id)); }
  // An indirect field counts as never null, since the functions that get and set such a field aren't called for this
  // question.
  KXBool IsFieldNull(KXObject* object, KXId id) override {
    // KX_NO_ID is tested first so that its own bits aren't taken for the mark of an indirect
    // field. It goes on to field_place() instead, and a field without a place counts as null.
    const bool is_indirect = id != KX_NO_ID && id & indirect_field;
    return !is_indirect && is_null(field_place(c, object, id));
  }
  void SetFieldToNull(KXObject* object, KXId id) override { clear_field(c, object, id); }
  KXBool IsFieldArray(KXClass* type, KXId id) override { return declared_field(c, type, id).is_array(); }
  KXBool IsFieldObject(KXClass* type, KXId id) override { return declared_field(c, type, id).is_class(); }
  int32_t UpdateField(KXObject* object, KXId id) override {
    update_field(c, object, id);
    return KXR_OK;
  }
  IKX_Value* GetFieldAsValue(KXObject* object, KXId id, KXBool* null) override {
    return value_over(c, field_place(c, object, id), null);
  }

  KXId GetSharedVarID(KXGroup* group, const Char* name) override { return find_variable(c, group, wide_text(name)); }
  uint16_t GetSharedVarType(KXGroup* group, KXId id) override { return declared_variable(c, group, id).type; }
  KXBool IsSharedVarNull(KXGroup* group, KXId id) override { return is_null(variable_place(c, group, id)); }
  // The status of store_null() is dropped here, as this function has no result.
  void SetSharedVarToNull(KXGroup* group, KXId id) override { store_null(c, variable_place(c, group, id)); }
  // These two tell of a variable of type any what it holds now.
  KXBool IsSharedVarArray(KXGroup* group, KXId id) override {
    const Place place = variable_place(c, group, id);
    return place && place.node->is_array();
  }
  KXBool IsSharedVarObject(KXGroup* group, KXId id) override {
    const Place place = variable_place(c, group, id);
    // is_class() alone doesn't tell enumerated values from objects, so they are taken out by the
    // second test.
    return place && place.node->is_class() && !place.node->is_enumerated();
  }
  IKX_Value* GetSharedVarAsValue(KXGroup* group, KXId id, KXBool* null) override {
    return value_over(c, variable_place(c, group, id), null);
  }

  KXId GetGlobalVarID(const Char* name) override { return find_global_variable(c, wide_text(name)); }
  // A global variable is a shared variable of the application's group. The functions from here to
  // GetGlobalVarAsValue() add that group and leave the work to their counterparts for shared
  // variables.
  uint16_t GetGlobalVarType(KXId id) override { return GetSharedVarType(application_group(c), id); }
  KXBool IsGlobalVarNull(KXId id) override { return IsSharedVarNull(application_group(c), id); }
  void SetGlobalVarToNull(KXId id) override { SetSharedVarToNull(application_group(c), id); }
  KXBool IsGlobalVarArray(KXId id) override { return IsSharedVarArray(application_group(c), id); }
  KXBool IsGlobalVarObject(KXId id) override { return IsSharedVarObject(application_group(c), id); }
  IKX_Value* GetGlobalVarAsValue(KXId id, KXBool* null) override {
    return GetSharedVarAsValue(application_group(c), id, null);
  }

  // ---- Arrays

  KXArray* NewBoundedSimpleArray(uint16_t type, uint16_t count, const KXArrayBound* bounds) override {
    // An empty list of bounds means an unbounded array to new_array(), as the next function shows.
    // Without this test a count of 0 would quietly give an array of that other kind.
    if (count == 0 || !bounds) return nullptr;
    return new_array(c, class_handle(no_group, type), {bounds, count});
  }
  KXArray* NewUnboundedSimpleArray(uint16_t type) override {
    return new_array(c, class_handle(no_group, type), /*bounds=*/{});
  }
  KXArray* NewBoundedObjectArray(KXClass* type, uint16_t count, const KXArrayBound* bounds) override {
    if (count == 0 || !bounds) return nullptr;
    // Simple types and classes both reach new_array() as a class handle; a simple type has one
    // without a group, while a class brings its own.
    return new_array(c, c.type(type).handle(), {bounds, count});
  }
  KXArray* NewUnboundedObjectArray(KXClass* type) override {
    return new_array(c, c.type(type).handle(), /*bounds=*/{});
  }
  int32_t GetArrayLength(KXArray* handle) override {
    const ScriptArray* const array = array_of(c, handle);
    // A length of 0 stands for an empty array and also for a handle that isn't an array.
    if (!array) return 0;
    return int32_t(array->count);
  }
  KXArrayInfo* GetArrayInfo(KXArray* array) override { return array_info(c, array); }
  // An info from GetArrayInfo() is the extension's until it is given back here.
  void ReleaseArrayInfo(KXArrayInfo* info) override { c.give_back(info); }
  KXBool IsArrayItemNull(KXArray* array, const int32_t* index) override { return is_null(item_place(c, array, index)); }
  void SetArrayItemToNull(KXArray* array, const int32_t* index) override {
    // With `grow` the item may lie beyond the present end of the array. The function has no
    // result, so a readonly array is reported through refuse(); other failures of store_null()
    // aren't told to the extension.
    const int32_t status = store_null(c, item_place(c, array, index, /*grow=*/true));
    if (status == KXR_READ_ONLY) c.refuse(u"it has written to a readonly argument");
  }
  uint16_t GetArrayItemType(KXArray* array, const int32_t* index) override {
    const Place item = item_place(c, array, index);
    return item ? item.node->type : uint16_t(type_void);
  }
  IKX_Value* GetArrayItemAsValue(KXArray* array, const int32_t* index, KXBool* null) override {
    return value_over(c, item_place(c, array, index), null);
  }

  // ---- Value objects

  IKX_Value* AcquireValue(IKX_Value* value) override { return acquire(c, place_of(c.value(value))); }
  IKX_Value* AcquireArrayItemValue(KXArray* array, const int32_t* index) override {
    // There is no `grow` here, since an item that the array doesn't have yet holds nothing that
    // could be moved out.
    return acquire(c, item_place(c, array, index));
  }
  void SetValue(IKX_Value* to, IKX_Value* from) override {
    copy_value(c, place_of(c.value(to)), place_of(c.value(from)));
  }
  void SetArrayItemValue(KXArray* array, const int32_t* index, IKX_Value* value) override {
    const Place item = item_place(c, array, index, /*grow=*/true);
    // copy_value() has no result either, so a missing item has to be found before the call.
    if (item) copy_value(c, item, place_of(c.value(value)));
    else c.refuse(u"it has stored a value outside of an array");
  }
  void ReleaseValue(IKX_Value* given) override {
    Value* const value = c.value(given);
    if (!value) return;
    // Only an acquired value may be ended here. One from a function such as GetFieldAsValue() ends
    // with the innermost frame, which would otherwise end it a second time.
    if (value->owner == Value::extension) c.end_value(*value);
    else c.refuse(u"it has released a value that it hasn't acquired");
  }

  // ---- Strings and blobs

  KXString* NewString(const Char* text) override { return made<KXString>(node_string(c.s, wide_text(text))); }
  int32_t SetString(KXString* string, const Char* text) override {
    return replace(string, type_string, node_string(c.s, wide_text(text)));
  }
  // The length counts UTF-16 units in both kinds of session. For a text of two Japanese characters
  // it is 2, even though the multibyte GetString() gives a text with more bytes than that.
  int32_t GetStringLength(KXString* string) override { return int32_t(text_of(content(string, type_string)).size()); }
  const Char* GetString(KXString* string) override {
    const OBDATA value = content(string, type_string);
    if (value.type == type_void) return nullptr;
    // The wide session hands out the text where it lies, so the pointer is good only while the
    // string keeps this value. The multibyte session hands out a converted copy, which stays in
    // `multibyte_texts`; the same text converted again gives the same copy.
    if constexpr (std::is_same_v<Char, char16_t>) return value.text ? value.text : u"";
    else return c.multibyte_texts.insert(multibyte_text(text_of(value))).first->c_str();
  }
  KXBlob* NewBlob(const void* bytes, int32_t length) override {
    // A negative length must not get to blob(), where the conversion to size_t would turn -1 into
    // the largest size there is.
    if (length < 0) return nullptr;
    return made<KXBlob>(blob(bytes, length));
  }
  int32_t SetBlob(KXBlob* handle, const void* bytes, int32_t length) override {
    if (length < 0) return KXR_INVALID_ARGUMENT;
    return replace(handle, type_blob, blob(bytes, length));
  }
  int32_t GetBlobLength(KXBlob* handle) override { return int32_t(bytes_of(content(handle, type_blob)).size()); }
  const void* GetBlob(KXBlob* handle) override {
    const OBDATA value = content(handle, type_blob);
    if (value.type == type_void) return nullptr;
    // A null or empty blob gives a valid pointer to no bytes, so that a null pointer is left to
    // mean a handle that isn't a blob.
    if (!value.blob) return "";
    return bytes_of(value).data();
  }
  // The bytes of a text, blob, date or decimal as they lie in memory, for extensions that know their form.
  const void* GetHandleData(const void* handle) override {
    alignas(16) static constexpr uint8_t empty[16] = {};  // what a null or empty value reads as
    // The handle may stand for any type, so this uses c.place() instead of typed_place(). The test
    // for held_by_pointer() is needed because a number lies in the value word itself, and `p`
    // would then be that number taken for an address.
    const Place place = c.place(token(handle));
    if (!place || place.node->is_array() || !held_by_pointer(place.node->type)) return nullptr;
    return place.node->p ? place.node->p : empty;
  }
  // Releasing doesn't end the handle. It stores an empty value, not a null, and the handle can be
  // given a new text afterwards. The functions that release blobs, dates and times work the same
  // way.
  int32_t ReleaseString(KXString* handle) override { return replace(handle, type_string, node_empty(type_string)); }
  int32_t ReleaseBlob(KXBlob* handle) override { return replace(handle, type_blob, node_empty(type_blob)); }

  // ---- Dates, times and decimals

  KXDate* NewDate() override { return made<KXDate>(first_day(type_date)); }
  KXTime* NewTime() override { return made<KXTime>(first_day(type_time)); }
  KXDateTime* NewDateTime() override { return made<KXDateTime>(first_day(type_datetime)); }
  int32_t SetDate(KXDate* date, int16_t year, int16_t month, int16_t day) override {
    return set_date(c, date, type_date, year, month, day, /*hour=*/0, /*minute=*/0, /*second=*/0);
  }
  int32_t SetTime(KXTime* time, int16_t hour, int16_t minute, double second) override {
    // set_date() wants a complete date, so a time gets 1 January 1900, the day that NewTime()
    // starts with as well.
    return set_date(c, time, type_time, /*year=*/1900, /*month=*/1, /*day=*/1, hour, minute, second);
  }
  int32_t SetDateTime(KXDateTime* both, int16_t year, int16_t month, int16_t day, int16_t hour, int16_t minute,
                      double second) override {
    return set_date(c, both, type_datetime, year, month, day, hour, minute, second);
  }
  int32_t CopyDateTime(KXDateTime* to, KXDateTime* from) override {
    const Place place = typed_place(c, to, type_datetime);
    // A null `from` is turned away here because given_handle() would take it for a null value, and
    // the copy would then set the target to null.
    if (!place || !from) return KXR_INVALID_ARGUMENT;
    return store(c, place, given_handle(c, from, place.node->type));
  }
  int32_t SplitDate(KXDate* date, int16_t* year, int16_t* month, int16_t* day) override {
    return split_date(c, date, {.year = year, .month = month, .day = day});
  }
  int32_t SplitTime(KXTime* time, int16_t* hour, int16_t* minute, double* second) override {
    return split_date(c, time, {.hour = hour, .minute = minute, .second = second});
  }
  int32_t SplitDateTime(KXDateTime* both, int16_t* year, int16_t* month, int16_t* day, int16_t* hour, int16_t* minute,
                        double* second) override {
    // These six go by position, so their order must be that of the members in the structure.
    // SplitDate() and SplitTime() name the members they have and leave the others at their
    // defaults.
    return split_date(c, both, {year, month, day, hour, minute, second});
  }
  const Char* GetDateString(KXDate* date) override { return lent(date_text(c, date, type_date)); }
  const Char* GetTimeString(KXTime* time) override { return lent(date_text(c, time, type_time)); }
  const Char* GetDateTimeString(KXDateTime* both) override { return lent(date_text(c, both, type_datetime)); }
  // The three functions for releasing these texts do the same; what matters is that the text came
  // from lent().
  void ReleaseDateString(const Char* text) override { c.give_back(text); }
  void ReleaseTimeString(const Char* text) override { c.give_back(text); }
  void ReleaseDateTimeString(const Char* text) override { c.give_back(text); }
  int32_t ReleaseDate(KXDate* date) override { return SetDate(date, 1900, 1, 1); }
  int32_t ReleaseTime(KXTime* time) override { return SetTime(time, 0, 0, 0); }
  int32_t ReleaseDateTime(KXDateTime* both) override { return SetDateTime(both, 1900, 1, 1, 0, 0, 0); }

  KXDecimal* NewDecimal() override { return made<KXDecimal>(empty_value(c.s, *c.s->typedef_group, type_decimal)); }
  int32_t SetDecimal(KXDecimal* handle, const Char* text) override {
    Decimal value{};
    // A text that isn't a number stores the value that `value` began with, and the status doesn't
    // tell of it. The value is set anew because a failed conversion may have written to it. The
    // view must not be kept beyond this expression, as the converted text may end with it.
    if (!dec_from_string(value, std::u16string_view(wide_text(text)))) value = {};
    return replace(handle, type_decimal, node_decimal(c.s, value));
  }
  const Char* GetDecimalString(KXDecimal* handle) override {
    const OBDATA value = content(handle, type_decimal);
    return value.type == type_void ? nullptr : lent(dec_to_string(decimal_of(value)));
  }
  void ReleaseDecimalString(const Char* text) override { c.give_back(text); }

  // ---- The rest

  void SetProp(const Char* name, void* value) override {
    // Names are kept as UTF-16, so a property set through one kind of session is found through the
    // other. Only the pointer is stored: replacing or removing a property doesn't free what it
    // points to, which stays the extension's business.
    if (name) c.properties[std::u16string(wide_text(name))] = value;
  }
  void* GetProp(const Char* name) override {
    if (!name) return nullptr;
    const auto found = c.properties.find(wide_text(name));
    // Null is the answer for an unknown name and for a property that was set to null.
    return found == c.properties.end() ? nullptr : found->second;
  }
  void RemoveProp(const Char* name) override {
    if (name) c.properties.erase(std::u16string(wide_text(name)));
  }
  // The machine's side takes a reference of its own with AddRef(), so the extension may release
  // its reference afterwards. The description of the columns is read at once, and a later change
  // to it has no effect.
  KXObject* CreateResultSet(IKX_ResultSetAccessor* rows) override { return create_result_set(c, rows); }
  IKX_ResultSetAccessor* GetResultSet(KXObject* object) override { return open_result_set(c, object); }
  void ReleaseResultSet(IKX_ResultSetAccessor* rows) override {
    // This gives up the reference that the extension got from GetResultSet(). The accessor deletes
    // itself when its last reference is gone.
    if (rows) rows->Release();
  }
  void Reserved268() override {}
  void Reserved269() override {}
  void Reserved270() override {}

 private:
  static ClassPlace class_of(const OB_OBJECT_BASE* object) {
    const OB_RUNTIME_CLASS* const type = object ? object->getClassInfo() : nullptr;
    // An empty ClassPlace tests as false, so a missing object needs no check of its own in the
    // callers.
    return type ? ClassPlace{type->group, type->entry} : ClassPlace();
  }
  // A missing place counts as null, in agreement with what read() reports through `null`.
  static bool is_null(const Place& place) { return !place || place.node->is_null(); }

  // The handle of a new value, which belongs to the innermost frame.
  template <class Handle>
  Handle* made(OBDATA value) {
    // The value first gets a place in the frame, since a handle stands for a place. Once that
    // frame has ended, the handle has no value any more.
    return as<Handle>(c.handles.of(c.give_to_frame(value)));
  }
  // The value behind a handle; for a null, an empty value. It has type_void if the handle doesn't stand for a value of
  // the wanted type.
  OBDATA content(const void* handle, uint16_t type) {
    const Place place = typed_place(c, handle, type);
    if (!place) return {};
    if (place.node->is_null()) return node_empty(type);
    // This copies the OBDATA but not the text or bytes it points to, which still belong to the
    // place. Callers may read the result, but must not drop or store it.
    return *place.node;
  }
  int32_t replace(const void* handle, uint16_t type, OBDATA value) {
    // The callers make the new value before anyone has looked at the handle. If the handle has no
    // place of this type, store() gets an empty Place and drops the value, so it isn't leaked.
    return store(c, typed_place(c, handle, type), value);
  }
  // A DateTime counts years from 1900 and months from 0, so year 0, month 0 and day 1 are
  // 1900-01-01.
  OBDATA first_day(uint16_t type) { return node_date(c.s, DateTime{.day = 1}, type); }  // midnight on 1 January 1900
  // A blob of this length. If the extension gives no bytes, the blob has zeros, and the extension can write into it.
  OBDATA blob(const void* bytes, int32_t length) {
    if (bytes) return node_blob(c.s, {static_cast<const uint8_t*>(bytes), size_t(length)});
    // The length isn't negative, as NewBlob() and SetBlob() have checked. The vector ends with
    // this function, so the blob has to have its own copy of the zeros.
    const std::vector<uint8_t> zeros(length);
    return node_blob(c.s, zeros);
  }

  // A name that is good until the session ends, also when its group has been unloaded.
  const Char* lasting(std::u16string_view name) {
    // The same name gives the same pointer each time, since the set keeps one copy of it; asking
    // repeatedly takes no more memory.
    if (name.empty()) return nullptr;
    if constexpr (std::is_same_v<Char, char16_t>) return c.names.emplace(name).first->c_str();
    else return c.multibyte_texts.insert(multibyte_text(name)).first->c_str();
  }
  // A text that is good until the extension gives it back.
  const Char* lent(const std::optional<std::u16string>& text) {
    if (!text) return nullptr;
    std::basic_string<Char> own;
    if constexpr (std::is_same_v<Char, char16_t>) own = *text;
    else own = multibyte_text(*text);
    // lend() takes a size in bytes, with the zero at the end: "abc" needs (3 + 1) * 2 = 8 bytes in
    // the wide session and 4 in the multibyte one. `own` ends here, so what is handed out is the
    // lent memory and never `own` itself.
    return static_cast<const Char*>(c.lend(own.c_str(), (own.size() + 1) * sizeof(Char)));
  }
};

}  // namespace

template <class Char>
static KXSessionOf<Char>* new_session(Context& c) {
  // Callers get the face that new_face() puts before the session, not the CKX_Session itself. Such
  // a pointer must go through end_face() to be ended.
  return new_face(c, *new CKX_Session<Char>(c));
}
IKX_Session* new_wide_session(Context& c) { return new_session<char16_t>(c); }
IKX_SessionAnsi* new_ansi_session(Context& c) { return new_session<char>(c); }

template <class Char>
static void end_session(KXSessionOf<Char>* face) {
  // end_face() gives back the session behind the face. The cast names the very class that
  // new_session() created, and `Char` keeps the two in step.
  delete static_cast<CKX_Session<Char>*>(&end_face(face));
}
// Ends both sessions of the context, after which neither pointer may be used. The context itself
// isn't deleted here.
void end_sessions(Context& c) {
  end_session(c.wide_session);
  end_session(c.ansi_session);
}

}  // namespace kx::extension
