// Classes and global functions written in C++ (extensions), and programs that embed the runtime. An extension needs
// this header and links nothing; a host links libkxextension. docs/extending.md is the guide.
//
// Texts are UTF-16. With KX_MULTIBYTE defined they are in the user's code page instead; KXChar and KX_TEXT stand for
// either. The order of the virtual functions is the binary interface: new ones are only ever appended.
#ifndef KX_EXTENSION_H
#define KX_EXTENSION_H
#include <stdint.h>

#include "canvas.h"

#ifdef KX_MULTIBYTE
using KXChar = char;
#define KX_TEXT(text) text
#define KX_VERSION 0x0A00u
#else
using KXChar = char16_t;
#define KX_TEXT(text) u"" text
#define KX_VERSION 0x10A00u
#endif

#define KX_EXPORT extern "C" __attribute__((visibility("default")))

// ---- Handles. They aren't addresses: the session checks each one, and a stale one reads as nothing.

struct KXGroup;   // the classes and shared variables of one source file
struct KXClass;   // these two are valid as long as the session
struct KXObject;  // valid as long as its object, and always the same
// The others stand for a variable, field, item or value. They show what is assigned to it later, and end with it.
struct KXString;
struct KXBlob;
struct KXDecimal;
struct KXDate;
struct KXTime;
struct KXDateTime;
struct KXArray;

using KXBool = int16_t;
using KXId = uint16_t;  // of a method, field or variable
constexpr KXId KX_NO_ID = 0xFFFF;

enum KXResult : int32_t {
  KXR_OK = 0,
  KXR_INVALID_ARGUMENT = -4,
  KXR_NOT_ACCESSIBLE = -5,
  KXR_WRONG_ARG_COUNT = -6,
  KXR_BAD_REF_ARGUMENT = -7,
  KXR_AMBIGUOUS = -8,
  KXR_INVOKE_FAILED = -9,
  KXR_TYPE_MISMATCH = -10,
  KXR_NO_MEMORY = -11,
  KXR_NO_RUNTIME = -12,
  KXR_NO_APPLICATION = -14,
  KXR_INVALID_METHOD_ID = -15,
  KXR_READ_ONLY = -16
};

// clang-format off
enum KXType : uint16_t {
  KXT_VOID = 0, KXT_INT = 1, KXT_LONG = 2, KXT_REAL = 3, KXT_DOUBLE = 4, KXT_DECIMAL = 5, KXT_STRING = 6,
  KXT_BOOLEAN = 7, KXT_ANY = 8, KXT_UINT = 9, KXT_ULONG = 10, KXT_BLOB = 11, KXT_DATE = 12, KXT_TIME = 13,
  KXT_DATETIME = 14, KXT_CHAR = 18, KXT_LONGLONG = 20, KXT_FIRST_CLASS = 0x4000  // and enumerations
};

enum KXGroupType : int32_t {
  KXG_APPLICATION, KXG_RAVELIN, KXG_FUNCTION, KXG_MENU, KXG_REMOTE, KXG_STRUCTURE, KXG_USER_OBJECT, KXG_WINDOW, KXG_OTHER
};
// clang-format on

struct KXArrayBound {
  int32_t upper, lower;
};

struct KXArrayInfo {
  int32_t unbounded;
  KXGroup* itemGroup;  // null unless the items are of a class
  uint16_t itemType;
  uint16_t dimensions;
  KXArrayBound bounds[1];  // one for each dimension; those of an unbounded array are its length and 1
};

// ---- Values and calls

// An argument, a result, or a variable of type any. Null reads as 0. Setters return KXR_TYPE_MISMATCH unless the value
// has their type or none yet, and KXR_READ_ONLY for a `readonly` argument. Enumerated values are longs.
struct IKX_Value {
  virtual KXClass* GetClass() = 0;
  virtual uint16_t GetType() = 0;
  virtual KXBool IsArray() = 0;
  virtual KXBool IsObject() = 0;
  virtual KXBool IsEnum() = 0;
  virtual KXBool IsByRef() = 0;
  virtual KXBool IsNull() = 0;
  virtual int32_t SetToNull() = 0;

  // clang-format off
#define KX_VALUE_TYPES_1(X) X(Int, int16_t) X(Uint, uint16_t) X(Boolean, KXBool) X(Long, int32_t) X(Ulong, uint32_t) \
  X(Real, float) X(Double, double) X(Decimal, KXDecimal*) X(Char, char16_t) X(String, KXString*)
#define KX_VALUE_TYPES_2(X) X(Array, KXArray*) X(Time, KXTime*) X(Date, KXDate*) X(DateTime, KXDateTime*) \
  X(LongLong, int64_t) X(Blob, KXBlob*)
#define KX_GET(Name, Type) virtual Type Get##Name() = 0;
#define KX_SET(Name, Type) virtual int32_t Set##Name(Type) = 0;
  KX_VALUE_TYPES_1(KX_GET) KX_GET(Object, KXObject*) KX_VALUE_TYPES_2(KX_GET)                                // 8-24
  KX_VALUE_TYPES_1(KX_SET) KX_SET(StringText, const KXChar*) KX_VALUE_TYPES_2(KX_SET) KX_SET(Object, KXObject*)  // 25-42
#undef KX_GET
#undef KX_SET
  virtual KXBool IsReadOnly() = 0;
  // clang-format on

 protected:
  virtual ~IKX_Value() = default;
};

struct IKX_ValueList {
  virtual int16_t GetCount() = 0;
  virtual IKX_Value* GetAt(int32_t index) = 0;  // from 0; null outside the list
  virtual void* GetNodes() = 0;                 // identifies the list; there is nothing to read

 protected:
  virtual ~IKX_ValueList() = default;
};

struct KXCallInfo {
  IKX_ValueList* args = nullptr;
  IKX_Value* result = nullptr;
  KXClass* resultClass = nullptr;  // if the result is an object
};

// ---- Result sets. Rows and columns count from 1, and texts are always UTF-16.

// clang-format off
struct KXItemDate { uint16_t year, month, day, unused; };
struct KXItemTime { uint16_t hour, minute, second, unused; uint32_t microseconds; };
struct KXItemDateTime { KXItemDate date; KXItemTime time; };
// clang-format on
constexpr uint32_t KX_COLUMN_NAME_SIZE = 1024;  // with the final 0

struct IKX_ItemDataReceiver {
  virtual void SetNull() = 0;
  // Numbers as they are, a boolean in 4 bytes; dates and times as above. A string, or the text of a decimal, has its
  // size in characters, with the final 0.
  virtual void SetData(uint32_t size, const void* data) = 0;

 protected:
  ~IKX_ItemDataReceiver() = default;
};

struct IKX_ResultSetAccessor {
  virtual void AddRef() = 0;
  virtual void Release() = 0;
  virtual uint32_t GetRowCount() = 0;
  virtual uint32_t GetColumnCount() = 0;
  // Each of the three may be null. `name` has room for KX_COLUMN_NAME_SIZE characters.
  virtual void GetColumnMetaData(uint32_t column, char16_t* name, uint32_t* type, uint32_t* size) = 0;
  virtual bool GetItemData(uint32_t row, uint32_t column, IKX_ItemDataReceiver*) = 0;

 protected:
  ~IKX_ResultSetAccessor() = default;
};

// ---- The session

// The typed families of operations: Get<Name>Field, Add<Name>Argument and so on. T is for setters only.
// clang-format off
#define KX_SIMPLE_TYPES(X, T) \
  X(Int, int16_t) X(Long, int32_t) X(Real, float) X(Double, double) X(Decimal, KXDecimal*) X(String, KXString*) \
  T(StringText, const Char*) X(Boolean, KXBool) X(Uint, uint16_t) X(Ulong, uint32_t) X(Blob, KXBlob*) \
  X(Date, KXDate*) X(Time, KXTime*) X(DateTime, KXDateTime*) X(Char, char16_t) X(LongLong, int64_t)
#define KX_LEFT_OUT(Name, Type)
#define KX_ITEM_GETTERS(X) KX_SIMPLE_TYPES(X, KX_LEFT_OUT) X(Object, KXObject*)
#define KX_ITEM_SETTERS(X) KX_SIMPLE_TYPES(X, X) X(Object, KXObject*)
#define KX_GETTERS(X) KX_ITEM_GETTERS(X) X(Array, KXArray*)
#define KX_SETTERS(X) KX_ITEM_SETTERS(X) X(Array, KXArray*)
// clang-format on

struct IKX_Object;
struct IKX_Marshaler;

// One for each running application, to be used on its thread. If something isn't found, the result is null, KX_NO_ID or
// -1. Whatever an operation creates belongs to the innermost frame; each call of an extension has one of its own.
template <class Char>
struct KXSessionOf {
  // 0. Empties the innermost frame. A host that calls it from outside of all calls ends its session.
  virtual void Release() = 0;

  // 1-5. A signature has a letter for the result and one for each parameter ("LSRL"); an empty one takes any.
  virtual KXClass* GetClass(KXObject*) = 0;
  virtual KXGroup* GetSystemGroup() = 0;
  virtual KXId GetMethodID(KXClass*, const Char* name, int32_t isEvent, const Char* signature, KXBool publicOnly) = 0;
  virtual KXId GetMethodIDByArgTypes(KXClass*, const Char* name, int32_t isEvent,
                                     const Char* types) = 0;  // "ref long, string[]"
  virtual KXId GetEventID(KXClass*, const Char* systemEvent) = 0;

  // 6-7. The arguments and the result of a method, empty and with their declared types.
  virtual int32_t InitCallInfo(KXClass*, KXId method, KXCallInfo*) = 0;
  virtual void FreeCallInfo(KXCallInfo*) = 0;

  // 8-13. Counted references keep an object until the extension's call ends, or the session.
  virtual void AddLocalRef(KXObject*) = 0;
  virtual void RemoveLocalRef(KXObject*) = 0;
  virtual void AddGlobalRef(KXObject*) = 0;
  virtual void RemoveGlobalRef(KXObject*) = 0;
  virtual int32_t PushLocalFrame() = 0;  // returns how deep the session now is in calls
  virtual void PopLocalFrame() = 0;

  // 14-31. Additional arguments, for methods that take any number.
#define KX_ADD(Name, Type) virtual int32_t Add##Name##Argument(KXCallInfo*, Type, KXBool null = 0) = 0;
  KX_SETTERS(KX_ADD)
#undef KX_ADD

  // 32-38. A call that ends with an exception returns KXR_OK and leaves it pending.
  virtual int32_t InvokeClassFunction(KXClass*, KXId method, KXCallInfo*) = 0;
  virtual int32_t InvokeObjectFunction(KXObject*, KXId method, KXCallInfo*) = 0;
  virtual int32_t TriggerEvent(KXObject*, KXId event, KXCallInfo*) = 0;
  virtual KXBool HasExceptionThrown() = 0;
  virtual KXObject* GetException() = 0;
  virtual void ClearException() = 0;
  virtual void ThrowException(KXObject*) = 0;  // scripts get it when the extension returns

  // 39-47
  virtual KXGroup* GetCurrGroup() = 0;  // that of the class whose method runs; for a host the application's
  virtual KXGroup* FindGroup(const Char* name, int32_t groupType) = 0;
  virtual KXClass* FindClass(KXGroup*, const Char* name) = 0;
  virtual KXClass* FindClassByClassID(KXGroup*, uint16_t id) = 0;
  virtual const Char* GetClassName(KXClass*) = 0;
  virtual KXClass* GetSuperclass(KXClass*) = 0;
  virtual KXClass* GetSystemClass(KXClass*) = 0;
  virtual KXBool IsAutoInstantiate(KXClass*) = 0;
  virtual KXObject* NewObject(KXClass*) = 0;

  // 48-91. Fields, whatever their access. The ids of those with `get` and `set` functions have bit 15 set.
  virtual KXId GetFieldID(KXClass*, const Char* name) = 0;
  virtual uint16_t GetFieldType(KXClass*, KXId) = 0;
  virtual uint32_t GetNumOfFields(KXClass*) = 0;
  virtual const Char* GetFieldName(KXClass*, KXId) = 0;
  virtual KXBool IsFieldNull(KXObject*, KXId) = 0;
  virtual void SetFieldToNull(KXObject*, KXId) = 0;
  virtual KXBool IsFieldArray(KXClass*, KXId) = 0;
  virtual KXBool IsFieldObject(KXClass*, KXId) = 0;
  virtual int32_t UpdateField(KXObject*, KXId) = 0;  // shows its new value, if the object is a window or control
#define KX_GET(Name, Type) virtual Type Get##Name##Field(KXObject*, KXId, KXBool* null = nullptr) = 0;
#define KX_SET(Name, Type) virtual int32_t Set##Name##Field(KXObject*, KXId, Type) = 0;
  KX_GETTERS(KX_GET)
  KX_SETTERS(KX_SET)
#undef KX_GET
#undef KX_SET

  // 92-132. Shared variables
  virtual KXId GetSharedVarID(KXGroup*, const Char* name) = 0;
  virtual uint16_t GetSharedVarType(KXGroup*, KXId) = 0;
  virtual KXBool IsSharedVarNull(KXGroup*, KXId) = 0;
  virtual void SetSharedVarToNull(KXGroup*, KXId) = 0;
  virtual KXBool IsSharedVarArray(KXGroup*, KXId) = 0;
  virtual KXBool IsSharedVarObject(KXGroup*, KXId) = 0;
#define KX_GET(Name, Type) virtual Type Get##Name##SharedVar(KXGroup*, KXId, KXBool* null = nullptr) = 0;
#define KX_SET(Name, Type) virtual int32_t Set##Name##SharedVar(KXGroup*, KXId, Type) = 0;
  KX_GETTERS(KX_GET)
  KX_SETTERS(KX_SET)
#undef KX_GET
#undef KX_SET

  // 133-173. The application's global variables
  virtual KXId GetGlobalVarID(const Char* name) = 0;
  virtual uint16_t GetGlobalVarType(KXId) = 0;
  virtual KXBool IsGlobalVarNull(KXId) = 0;
  virtual void SetGlobalVarToNull(KXId) = 0;
  virtual KXBool IsGlobalVarArray(KXId) = 0;
  virtual KXBool IsGlobalVarObject(KXId) = 0;
#define KX_GET(Name, Type) virtual Type Get##Name##GlobalVar(KXId, KXBool* null = nullptr) = 0;
#define KX_SET(Name, Type) virtual int32_t Set##Name##GlobalVar(KXId, Type) = 0;
  KX_GETTERS(KX_GET)
  KX_SETTERS(KX_SET)
#undef KX_GET
#undef KX_SET

  // 174-175. What an extension has created for an object
  virtual KXBool IsNativeObject(KXObject*) = 0;
  virtual IKX_Object* GetNativeInterface(KXObject*) = 0;

  // 176-218. An index has a subscript for each dimension, as scripts write them. An item outside the array is null;
  // storing there lets an unbounded array grow, and is KXR_INVALID_ARGUMENT where it can't.
  virtual KXArray* NewBoundedSimpleArray(uint16_t type, uint16_t dimensions, const KXArrayBound*) = 0;
  virtual KXArray* NewUnboundedSimpleArray(uint16_t type) = 0;
  virtual KXArray* NewBoundedObjectArray(KXClass*, uint16_t dimensions, const KXArrayBound*) = 0;
  virtual KXArray* NewUnboundedObjectArray(KXClass*) = 0;
  virtual int32_t GetArrayLength(KXArray*) = 0;
  virtual KXArrayInfo* GetArrayInfo(KXArray*) = 0;
  virtual void ReleaseArrayInfo(KXArrayInfo*) = 0;
  virtual KXBool IsArrayItemNull(KXArray*, const int32_t* index) = 0;
  virtual void SetArrayItemToNull(KXArray*, const int32_t* index) = 0;
  virtual uint16_t GetArrayItemType(KXArray*, const int32_t* index) = 0;
#define KX_GET(Name, Type) \
  virtual Type Get##Name##ArrayItem(KXArray*, const int32_t* index, KXBool* null = nullptr) = 0;
#define KX_SET(Name, Type) virtual int32_t Set##Name##ArrayItem(KXArray*, const int32_t* index, Type) = 0;
  KX_ITEM_GETTERS(KX_GET)
  KX_ITEM_SETTERS(KX_SET)
#undef KX_GET
#undef KX_SET

  // 219-226. The characters and bytes are for reading only, and last until the value changes.
  virtual KXString* NewString(const Char*) = 0;
  virtual int32_t SetString(KXString*, const Char*) = 0;
  virtual int32_t GetStringLength(KXString*) = 0;  // in units of UTF-16
  virtual const Char* GetString(KXString*) = 0;
  virtual KXBlob* NewBlob(const void* bytes, int32_t length) = 0;
  virtual int32_t SetBlob(KXBlob*, const void* bytes, int32_t length) = 0;
  virtual int32_t GetBlobLength(KXBlob*) = 0;
  virtual const void* GetBlob(KXBlob*) = 0;

  // 227-246. The texts are those of the script function `string`; release each one.
  virtual KXDate* NewDate() = 0;
  virtual KXTime* NewTime() = 0;
  virtual KXDateTime* NewDateTime() = 0;
  virtual int32_t SetDate(KXDate*, int16_t year, int16_t month, int16_t day) = 0;
  virtual int32_t SetTime(KXTime*, int16_t hour, int16_t minute, double second) = 0;
  virtual int32_t SetDateTime(KXDateTime*, int16_t year, int16_t month, int16_t day, int16_t hour, int16_t minute,
                              double second) = 0;
  virtual int32_t CopyDateTime(KXDateTime* to, KXDateTime* from) = 0;
  virtual int32_t SplitDate(KXDate*, int16_t* year, int16_t* month, int16_t* day) = 0;
  virtual int32_t SplitTime(KXTime*, int16_t* hour, int16_t* minute, double* second) = 0;
  virtual int32_t SplitDateTime(KXDateTime*, int16_t* year, int16_t* month, int16_t* day, int16_t* hour,
                                int16_t* minute, double* second) = 0;
  virtual const Char* GetDateString(KXDate*) = 0;
  virtual void ReleaseDateString(const Char*) = 0;
  virtual const Char* GetTimeString(KXTime*) = 0;
  virtual void ReleaseTimeString(const Char*) = 0;
  virtual const Char* GetDateTimeString(KXDateTime*) = 0;
  virtual void ReleaseDateTimeString(const Char*) = 0;
  virtual KXDecimal* NewDecimal() = 0;
  virtual int32_t SetDecimal(KXDecimal*, const Char*) = 0;  // 0 if it isn't a number
  virtual const Char* GetDecimalString(KXDecimal*) = 0;
  virtual void ReleaseDecimalString(const Char*) = 0;

  // 247-249. An object of any class whose functions and events all go to a marshaler
  virtual KXObject* NewProxyObject(KXClass*) = 0;
  virtual int32_t SetProxyNativeObject(KXObject*, IKX_Marshaler*) = 0;
  virtual IKX_Marshaler* GetProxyNativeObject(KXObject*) = 0;

  // 250-254. An acquired value has left its old place, and is the extension's until ReleaseValue.
  virtual IKX_Value* AcquireValue(IKX_Value*) = 0;
  virtual IKX_Value* AcquireArrayItemValue(KXArray*, const int32_t* index) = 0;
  virtual void SetValue(IKX_Value* to, IKX_Value* from) = 0;
  virtual void SetArrayItemValue(KXArray*, const int32_t* index, IKX_Value*) = 0;
  virtual void ReleaseValue(IKX_Value*) = 0;

  // 255-258. Pointers by name, for whatever an extension wants to keep with the session
  virtual void SetProp(const Char* name, void*) = 0;
  virtual void* GetProp(const Char* name) = 0;
  virtual void RemoveProp(const Char* name) = 0;
  virtual KXBool ProcessMessage() = 0;  // runs one posted call, for a host also a window's message; 0: none was waiting

  // 259-260
  virtual int32_t GetEnumItemValue(const Char* enumeration, const Char* name) = 0;
  virtual const Char* GetEnumItemName(const Char* enumeration, int32_t value) = 0;

  // 261-264. Null unless it is declared as any.
  virtual IKX_Value* GetFieldAsValue(KXObject*, KXId, KXBool* null = nullptr) = 0;
  virtual IKX_Value* GetSharedVarAsValue(KXGroup*, KXId, KXBool* null = nullptr) = 0;
  virtual IKX_Value* GetGlobalVarAsValue(KXId, KXBool* null = nullptr) = 0;
  virtual IKX_Value* GetArrayItemAsValue(KXArray*, const int32_t* index, KXBool* null = nullptr) = 0;

  // 265-267. Objects of the class resultset
  virtual KXObject* CreateResultSet(IKX_ResultSetAccessor*) = 0;
  virtual IKX_ResultSetAccessor* GetResultSet(KXObject*) = 0;
  virtual void ReleaseResultSet(IKX_ResultSetAccessor*) = 0;

  // 268-270
  virtual void Reserved268() = 0;
  virtual void Reserved269() = 0;
  virtual void Reserved270() = 0;

  // 271-276. A string's UTF-16 text; a blob's length (32 bits) and bytes; the record of a date, time or decimal.
  virtual const void* GetHandleData(const void* handle) = 0;
  // These empty a value before its frame ends.
  virtual int32_t ReleaseString(KXString*) = 0;
  virtual int32_t ReleaseBlob(KXBlob*) = 0;
  virtual int32_t ReleaseDate(KXDate*) = 0;
  virtual int32_t ReleaseTime(KXTime*) = 0;
  virtual int32_t ReleaseDateTime(KXDateTime*) = 0;

 protected:
  ~KXSessionOf() = default;
};

using IKX_Session = KXSessionOf<char16_t>;
using IKX_SessionAnsi = KXSessionOf<char>;
using KXSession = KXSessionOf<KXChar>;

// ---- What an extension implements. Any result other than 0, a C++ exception or a processor fault becomes a
// KXXRuntimeError.

struct IKX_Object {
  // Methods are numbered from 0, in the order of the class's description.
  virtual int32_t Invoke(KXSession*, KXObject* self, uint16_t method, KXCallInfo*) = 0;
  virtual void Destroy() = 0;

 protected:
  ~IKX_Object() = default;
};

struct IKX_Marshaler {
  virtual int32_t Invoke(KXSession*, KXObject* proxy, const KXChar* method, KXCallInfo*) = 0;
  virtual const void* GetModuleHandle() = 0;  // return KX_ThisModule()
  virtual void Destroy() = 0;

 protected:
  ~IKX_Marshaler() = default;
};

// Any address within a module stands for it.
static inline const void* KX_ThisModule() {
  static const char here = 0;
  return &here;
}

// ---- Visual classes: those that descend from userobject. Lengths are pixels, colours are 0x00BBGGRR as in scripts.

// The extension's side of a control.
struct IKX_Window {
  virtual void Paint(IKX_Canvas*, int32_t width, int32_t height) = 0;  // must run no script
  // Keys, mouse, focus and size, with the numbers that scripts see in the event `other`. True: it has been handled.
  virtual bool OnMessage(uint32_t message, uint32_t wparam, int32_t lparam) = 0;
  virtual void OnClose() = 0;  // the last call; the site ends afterwards

 protected:
  ~IKX_Window() = default;
};

// What the runtime provides for it.
struct IKX_WindowSite {
  virtual uint32_t Attach(IKX_Window*, bool takesFocus) = 0;  // returns the window's handle
  virtual void Invalidate() = 0;
  virtual void Notify(uint16_t code) = 0;  // message 0x111 to the parent, the code in the high half of its wparam

 protected:
  ~IKX_WindowSite() = default;
};

struct IKX_VisualObject : IKX_Object {
  virtual const KXChar* GetWindowClassName() = 0;  // for the field `classname`
  virtual void Reserved3() {}
  // Returns what `Attach` does, or 0: then the control stays an empty box.
  virtual uint32_t CreateControl(uint32_t extendedStyle, const KXChar* text, uint32_t style, int32_t x, int32_t y,
                                 int32_t width, int32_t height, uint32_t parent, IKX_WindowSite*) = 0;
  // Which event a notice runs: a result of the session's GetEventID or GetMethodID, or -1.
  virtual int32_t GetEventID(uint32_t parent, uint32_t message, uint32_t wparam, int32_t lparam) = 0;

 protected:
  ~IKX_VisualObject() = default;
};

// What a host has passed to DrawZorvObject, for a picture of a class without an object.
struct KXDrawItem {
  intptr_t x, y, width, height, name, tag, enabled, visible, border, backColor;
};

// ---- The entry points of an extension. It must define the first two, and those of the others that it needs.

enum KXNotice : int32_t { KXN_SESSION_BEGINS = 1, KXN_SESSION_ENDS = 2 };

KX_EXPORT uint32_t KXX_GetVersion();  // return KX_VERSION
KX_EXPORT const KXChar* KXX_GetDescription();
KX_EXPORT int32_t KXX_CreateNonVisualObject(KXSession*, KXObject* self, const KXChar* className, IKX_Object** made);
KX_EXPORT int32_t KXX_CreateVisualObject(KXSession*, KXObject* self, const KXChar* className, IKX_VisualObject** made);
KX_EXPORT int32_t KXX_InvokeGlobalFunction(KXSession*, const KXChar* name, KXCallInfo*);
KX_EXPORT int32_t KXX_DrawVisualObject(IKX_Canvas*, const KXChar* className, const KXDrawItem*);
// A session begins to use the module when it creates the first of its objects.
KX_EXPORT void KXX_Notify(KXSession*, int32_t notice);

// ---- For hosts

// A null or empty application is one without scripts and variables. End each session with its Release.
struct IKX_VM {
  virtual int32_t CreateSessionAnsi(const char* application, const char* const* libraries, uint16_t count,
                                    IKX_SessionAnsi**) = 0;
  virtual int32_t RunApplicationAnsi(const char* application, const char* const* libraries, uint16_t count,
                                     const char* commandLine, IKX_SessionAnsi**) = 0;
  virtual void Reserved2(void*) = 0;
  virtual int32_t CreateSession(const char16_t* application, const char16_t* const* libraries, uint16_t count,
                                IKX_Session**) = 0;
  // Also runs the event `open`. With KXR_NO_APPLICATION there is none, but a session.
  virtual int32_t RunApplication(const char16_t* application, const char16_t* const* libraries, uint16_t count,
                                 const char16_t* commandLine, IKX_Session**) = 0;

 protected:
  ~IKX_VM() = default;
};

KX_EXPORT int32_t KX_GetVM(IKX_VM**);

// Like `kx import`. The words are {anything, "+", LIBRARY, MODULE or pattern ...}; without "+", the library is emptied
// first. Returns 1 if at least one module was imported. Standard output says what happens.
KX_EXPORT int32_t ob_save_dll_to_kxd(int32_t count, const char16_t* const* words);

// Lets the module of a visual class draw it. Returns the same as KXX_DrawVisualObject, or 0 if nothing can be drawn.
KX_EXPORT int32_t DrawZorvObject(KXSession*, IKX_Canvas*, intptr_t x, intptr_t y, intptr_t width, intptr_t height,
                                 KXGroup*, uint16_t classId, intptr_t name, intptr_t tag, intptr_t backColor,
                                 intptr_t enabled, intptr_t visible, intptr_t border);

#endif
