// The component object model: reference-counted objects through which native code starts sessions, creates instances,
// calls them by name and reads class definitions. Link with libkxmodel; docs/extending.md has an example.
//
// Operations return 0 or KXRESULT_FAIL; test for a negative result. Every interface that they return has a reference
// for the caller. The order of the virtual functions is the binary interface.
#ifndef KX_OBJECT_MODEL_H
#define KX_OBJECT_MODEL_H
#include <stdint.h>

using KXRESULT = int32_t;
constexpr KXRESULT KXRESULT_FAIL = int32_t(0x80043C00);

struct KXIID {
  uint32_t Data1;
  uint16_t Data2, Data3;
  uint8_t Data4[8];
};
using KXCLSID = KXIID;

// The identifiers of interfaces have an address in C++14, too.
template <uint32_t a, uint16_t b, uint16_t c, uint8_t... rest>
struct KXIIDOf {
  static constexpr KXIID value = {a, b, c, {rest...}};
};
#if __cplusplus < 201703L
template <uint32_t a, uint16_t b, uint16_t c, uint8_t... rest>
constexpr KXIID KXIIDOf<a, b, c, rest...>::value;
#endif

// clang-format off
#define KXI_ID(a, b, c, ...) static constexpr const KXIID& iid = KXIIDOf<a, b, c, __VA_ARGS__>::value
#define KXI_MODEL_ID(low) KXI_ID(0x08851B00 + low, 0x9A48, 0x11D0, 0x98, 0xB6, 0x00, 0x80, 0x5F, 0x8A, 0x0D, 0xA5)
#define KXI_DEFINITION_ID(a, b, e) KXI_ID(a, b, 0x11D0, 0x8E, e, 0x00, 0x80, 0x5F, 0x8A, 0x5E, 0x23)
#define KXI_END(Name) protected: virtual ~Name() = default
// clang-format on

// The runtime's own data, which is only passed on.
struct KXIRuntime;
struct KXIRuntimeInstance;
struct KXINode;

struct KXIUnknown {
  KXI_ID(0x70E5D401, 0x94BA, 0x11D0, 0x98, 0xA8, 0x00, 0x80, 0x5F, 0x8A, 0x0D, 0xA5);
  virtual KXRESULT QueryInterface(const KXIID&, void**) = 0;
  virtual uint32_t AddRef() = 0;
  virtual uint32_t Release() = 0;

 protected:
  ~KXIUnknown() = default;
};

// ---- Strings and lists

struct KXIString : KXIUnknown {
  KXI_MODEL_ID(0x54);
  virtual KXRESULT GetText(const char16_t**) = 0;  // null for a null string; valid until it changes
  virtual KXRESULT GetLength(uint32_t*) = 0;
  virtual KXRESULT GetCharAt(uint32_t index, char16_t*) = 0;
  virtual KXRESULT Append(KXIString*) = 0;
  virtual KXRESULT Insert(uint32_t before, KXIString*) = 0;
  virtual KXRESULT Substring(uint32_t start, uint32_t end, KXIString**) = 0;  // start < end < length
  virtual KXRESULT Duplicate(KXIString**) = 0;
  virtual KXRESULT IsNull(int32_t*) = 0;
  virtual KXRESULT Compare(KXIString*, int32_t*) = 0;
  KXI_END(KXIString);
};

// With a cursor, which Append moves too. Past either end the four walking operations fail.
template <class Item, uint8_t id>
struct KXIListOf : KXIUnknown {
  KXI_MODEL_ID(id);
  virtual KXRESULT Append(Item*) = 0;
  virtual KXRESULT Remove(Item*) = 0;
  virtual KXRESULT Count(int32_t*) = 0;
  virtual KXRESULT First(Item**) = 0;
  virtual KXRESULT Next(Item**) = 0;
  virtual KXRESULT Last(Item**) = 0;
  virtual KXRESULT Prev(Item**) = 0;
  KXI_END(KXIListOf);
};

struct KXIArrayBounds : KXIUnknown {
  KXI_MODEL_ID(0x37);
  virtual KXRESULT GetLowerBound(int32_t*) = 0;
  virtual KXRESULT SetLowerBound(int32_t) = 0;
  virtual KXRESULT GetUpperBound(int32_t*) = 0;
  virtual KXRESULT SetUpperBound(int32_t) = 0;
  KXI_END(KXIArrayBounds);
};

using KXIStringList = KXIListOf<KXIString, 0x6C>;
using KXIArrayBoundsList = KXIListOf<KXIArrayBounds, 0x70>;

// ---- Blobs, decimals, dates and times. One without a record is null.

struct KXIBlob : KXIUnknown {
  KXI_MODEL_ID(0x59);
  virtual KXRESULT GetLength(uint32_t*) = 0;
  virtual KXRESULT GetData(void**) = 0;
  virtual KXRESULT SetRange(uint32_t offset, KXIBlob* from) = 0;  // it doesn't grow
  virtual KXRESULT GetRange(uint32_t offset, uint32_t length, KXIBlob**) = 0;
  virtual KXRESULT Clone(KXIBlob**) = 0;
  virtual KXRESULT IsNull(int32_t*) = 0;
  KXI_END(KXIBlob);
};

// Dates are as the machine stores them, also in the operations below: the year less 1900, the month from 0.
struct KXIDateRecord {
  uint32_t microseconds;
  int16_t year;
  uint8_t month, day, hour, minute, second, reserved;
};

template <uint8_t id>
struct KXIBlobConversion : KXIUnknown {
  KXI_MODEL_ID(id);
  virtual KXRESULT ToBlob(KXIBlob**) = 0;  // the record's bytes
  virtual KXRESULT FromBlob(KXIBlob*) = 0;
};
// ToText only works for a date-time, FromText only for the others.
template <uint8_t id>
struct KXITextConversion : KXIUnknown {
  KXI_MODEL_ID(id);
  virtual KXRESULT ToText(KXIString**) = 0;
  virtual KXRESULT FromText(KXIString*) = 0;
};
// A KXIDateRecord; the 16 bytes of a decimal; a blob's length (32 bits) and bytes.
template <uint8_t id>
struct KXIRecordAccess : KXIUnknown {
  KXI_MODEL_ID(id);
  virtual KXRESULT GetRecord(const void**) = 0;
};

using KXIDateTimeBlob = KXIBlobConversion<0x5B>;
using KXIDateBlob = KXIBlobConversion<0x5C>;
using KXIDecimalBlob = KXIBlobConversion<0x5E>;
using KXIDateTimeText = KXITextConversion<0x5F>;
using KXIDecimalText = KXITextConversion<0x62>;
using KXIDateTimeRuntime = KXIRecordAccess<0x66>;
using KXIDateRuntime = KXIRecordAccess<0x67>;
using KXITimeRuntime = KXIRecordAccess<0x68>;
using KXIDecimalRuntime = KXIRecordAccess<0x69>;
using KXIBlobRuntime = KXIRecordAccess<0x6A>;
struct KXIDateText : KXITextConversion<0x60> {
  virtual KXRESULT GetDayName(KXIString**) = 0;
};

struct KXIDecimal : KXIUnknown {
  KXI_MODEL_ID(0x58);
  virtual KXRESULT Clone(KXIDecimal**) = 0;
  virtual KXRESULT IsNull(int32_t*) = 0;
  virtual KXRESULT Compare(KXIDecimal*, int32_t*) = 0;
  virtual KXRESULT ToDouble(double*) = 0;
  virtual KXRESULT FromDouble(double) = 0;
  KXI_END(KXIDecimal);
};

struct KXIDate : KXIUnknown {
  KXI_MODEL_ID(0x56);
  virtual KXRESULT GetYear(int16_t*) = 0;
  virtual KXRESULT GetMonth(int32_t*) = 0;
  virtual KXRESULT GetDay(int32_t*) = 0;
  virtual KXRESULT GetDayOfWeek(int32_t*) = 0;  // 0 is Sunday
  virtual KXRESULT DaysTo(KXIDate*, int32_t*) = 0;
  virtual KXRESULT AddDays(int32_t, KXIDate**) = 0;
  virtual KXRESULT Clone(KXIDate**) = 0;
  virtual KXRESULT IsNull(int32_t*) = 0;
  virtual KXRESULT Compare(KXIDate*, int32_t*) = 0;  // the difference of the first parts that differ
  KXI_END(KXIDate);
};

struct KXITime : KXIUnknown {
  KXI_MODEL_ID(0x57);  // and those of its conversions, 0x5D and 0x61
  virtual KXRESULT GetHour(int32_t*) = 0;
  virtual KXRESULT GetMinute(int32_t*) = 0;
  virtual KXRESULT GetSecond(int32_t*) = 0;
  virtual KXRESULT SecondsTo(KXITime*, int32_t*) = 0;
  virtual KXRESULT AddSeconds(int32_t, KXITime**) = 0;  // stays within the day
  virtual KXRESULT Clone(KXITime**) = 0;
  virtual KXRESULT IsNull(int32_t*) = 0;
  virtual KXRESULT Compare(KXITime*, int32_t*) = 0;
  virtual KXRESULT ToBlob(KXIBlob**) = 0;
  virtual KXRESULT FromBlob(KXIBlob*) = 0;
  virtual KXRESULT ToText(KXIString**) = 0;
  virtual KXRESULT FromText(KXIString*) = 0;
  KXI_END(KXITime);
};

struct KXIDateTime : KXIUnknown {
  KXI_MODEL_ID(0x55);
  virtual KXRESULT GetDate(KXIDate**) = 0;
  virtual KXRESULT GetTime(KXITime**) = 0;
  virtual KXRESULT Clone(KXIDateTime**) = 0;
  virtual KXRESULT IsNull(int32_t*) = 0;
  virtual KXRESULT Compare(KXIDateTime*, int32_t*) = 0;
  KXI_END(KXIDateTime);
};

// ---- Values, arguments and arrays. Each has a copy of its own, and fails once its session's runtime has ended.

struct KXIArray;
struct KXIInstance;
struct KXISession;

// clang-format off
enum KXIKind : int32_t {
  KXI_UNKNOWN, KXI_ANY, KXI_HANDLE, KXI_CHAR, KXI_INTEGER, KXI_UNSIGNED_INTEGER, KXI_INTEGER16, KXI_UNSIGNED_INTEGER16,
  KXI_LONG, KXI_UNSIGNED_LONG, KXI_DECIMAL, KXI_REAL, KXI_DOUBLE, KXI_BOOLEAN, KXI_DATE, KXI_TIME, KXI_DATETIME,
  KXI_STRING, KXI_BLOB, KXI_OBJECT, KXI_ARRAY
};
// clang-format on
// A call uses up its values: they are null afterwards, except for arguments by reference.
enum KXIMode : int32_t { KXI_BY_REFERENCE, KXI_BY_VALUE, KXI_READ_ONLY };

// Nothing is converted, but a value of kind any takes the kind of the first value that is set. A null number reads as
// the largest of its type (a character as 127, a real or double as 1e37).
struct KXIValue : KXIUnknown {
  KXI_MODEL_ID(0x34);
  virtual KXRESULT IsNull(int32_t*) = 0;
  virtual KXRESULT SetNull(int32_t) = 0;
  virtual KXRESULT GetKind(int32_t*) = 0;
  virtual KXRESULT GetChar(char16_t*) = 0;
  virtual KXRESULT GetInteger(int32_t*) = 0;
  virtual KXRESULT GetUnsignedInteger(uint32_t*) = 0;  // bit 15 is extended like a sign
  virtual KXRESULT GetInteger16(int16_t*) = 0;
  virtual KXRESULT GetUnsignedInteger16(uint16_t*) = 0;
  virtual KXRESULT GetLong(int32_t*) = 0;
  virtual KXRESULT GetUnsignedLong(uint32_t*) = 0;
  virtual KXRESULT GetDecimal(KXIDecimal**) = 0;
  virtual KXRESULT GetReal(float*) = 0;
  virtual KXRESULT GetDouble(double*) = 0;
  virtual KXRESULT GetBoolean(int32_t*) = 0;
  virtual KXRESULT GetDate(KXIDate**) = 0;
  virtual KXRESULT GetTime(KXITime**) = 0;
  virtual KXRESULT GetDateTime(KXIDateTime**) = 0;
  virtual KXRESULT GetString(KXIString**) = 0;
  virtual KXRESULT GetBlob(KXIBlob**) = 0;
  virtual KXRESULT GetObject(KXIInstance**) = 0;  // a copy of the object, as of everything else
  virtual KXRESULT GetArray(KXIArray**) = 0;
  virtual KXRESULT SetChar(char16_t) = 0;
  virtual KXRESULT SetInteger(int16_t) = 0;
  virtual KXRESULT SetUnsignedInteger(uint16_t) = 0;
  virtual KXRESULT SetInteger16(int16_t) = 0;
  virtual KXRESULT SetUnsignedInteger16(uint16_t) = 0;
  virtual KXRESULT SetLong(int32_t) = 0;
  virtual KXRESULT SetUnsignedLong(uint32_t) = 0;
  virtual KXRESULT SetDecimal(KXIDecimal*) = 0;
  virtual KXRESULT SetReal(float) = 0;
  virtual KXRESULT SetDouble(double) = 0;  // returns 1
  virtual KXRESULT SetBoolean(int32_t) = 0;
  virtual KXRESULT SetDate(KXIDate*) = 0;
  virtual KXRESULT SetTime(KXITime*) = 0;
  virtual KXRESULT SetDateTime(KXIDateTime*) = 0;
  virtual KXRESULT SetString(KXIString*) = 0;
  virtual KXRESULT SetBlob(KXIBlob*) = 0;
  virtual KXRESULT SetObject(KXIInstance*) = 0;  // only for a value of kind object
  virtual KXRESULT SetArray(KXIArray*) = 0;      // only for one of kind array
  virtual KXRESULT CopyFrom(KXIValue*) = 0;
  virtual KXRESULT GetSession(KXISession**) = 0;
  virtual KXRESULT Clone(KXIValue**) = 0;
  KXI_END(KXIValue);
};

template <uint8_t id>
struct KXIDataAccess : KXIUnknown {
  KXI_MODEL_ID(id);
  virtual KXRESULT GetDataNode(KXINode**) = 0;
};
using KXIValueRuntime = KXIDataAccess<0x53>;
using KXIArrayRuntime = KXIDataAccess<0x3A>;

// By value, it has a copy of the value, otherwise the value itself. After a call that value is null, unless it is by
// reference.
struct KXIArgument : KXIUnknown {
  KXI_MODEL_ID(0x33);
  virtual KXRESULT GetValue(KXIValue**) = 0;
  virtual KXRESULT SetValue(KXIValue*) = 0;
  virtual KXRESULT GetMode(int32_t*) = 0;
  virtual KXRESULT GetSession(KXISession**) = 0;
  virtual KXRESULT Clone(KXIArgument**) = 0;
  KXI_END(KXIArgument);
};

struct KXIArray : KXIUnknown {
  KXI_MODEL_ID(0x32);
  virtual KXRESULT GetItem(const int32_t* subscripts, int32_t count, KXIValue**) = 0;
  virtual KXRESULT SetItem(const int32_t* subscripts, int32_t count, KXIValue*) = 0;
  virtual KXRESULT GetBoundsCount(int32_t*) = 0;
  virtual KXRESULT GetBoundsList(KXIArrayBoundsList**) = 0;
  virtual KXRESULT GetSession(KXISession**) = 0;
  virtual KXRESULT Clone(KXIArray**) = 0;
  KXI_END(KXIArray);
};

// ---- Definitions. Indexes count from 0; categories, kinds and accesses have the numbers of the scripts' enumerations.

struct KXIClassDef;
struct KXIVariableDef;
struct KXIScriptDef;
using KXIClassDefList = KXIListOf<KXIClassDef, 0x6D>;
using KXIVariableDefList = KXIListOf<KXIVariableDef, 0x6E>;
using KXIScriptDefList = KXIListOf<KXIScriptDef, 0x6F>;

// Query it for one of the three that follow.
struct KXITypeDef : KXIUnknown {
  KXI_DEFINITION_ID(0x7EF297F0, 0x95A5, 0xCF);
  virtual KXRESULT GetName(KXIString**) = 0;
  virtual KXRESULT GetLibraryName(KXIString**) = 0;
  virtual KXRESULT GetDataTypeName(KXIString**) = 0;
  virtual KXRESULT GetCategory(int32_t*) = 0;
  virtual KXRESULT IsVariableLength(int32_t*) = 0;
  virtual KXRESULT IsSystemType(int32_t*) = 0;
  virtual KXRESULT IsVisualType(int32_t*) = 0;
  virtual KXRESULT IsStructure(int32_t*) = 0;
};

struct KXISimpleTypeDef : KXITypeDef {
  KXI_DEFINITION_ID(0xF2E27720, 0xA63E, 0xE1);
};

struct KXIEnumerationDef : KXITypeDef {
  KXI_DEFINITION_ID(0xF5FB8970, 0xA63E, 0xE1);
  virtual KXRESULT GetItemValue(int32_t index, int32_t*) = 0;
  virtual KXRESULT GetItemName(int32_t index, KXIString**) = 0;
  virtual KXRESULT GetItemCount(int32_t*) = 0;
};

// clang-format off
#define KXI_PROPERTIES \
  virtual KXRESULT GetPropertyName(int32_t index, KXIString**) = 0; \
  virtual KXRESULT GetPropertyValue(int32_t index, KXIString**) = 0; \
  virtual KXRESULT GetProperty(KXIString* name, int32_t* index, KXIString** value) = 0; \
  virtual KXRESULT GetPropertyCount(int32_t*) = 0
// clang-format on

// A missing ancestor or parent, and a function that isn't found, are null.
struct KXIClassDef : KXITypeDef {
  KXI_DEFINITION_ID(0x9EC821C0, 0x9590, 0xCF);
  virtual KXRESULT GetAncestor(KXIClassDef**) = 0;
  virtual KXRESULT GetParentClass(KXIClassDef**) = 0;
  virtual KXRESULT IsAutoinstantiate(int32_t*) = 0;
  virtual KXRESULT GetNestedClass(int32_t index, KXIClassDef**) = 0;
  virtual KXRESULT GetNestedClassList(KXIClassDefList**) = 0;
  virtual KXRESULT GetVariable(int32_t index, KXIVariableDef**) = 0;
  virtual KXRESULT GetVariableList(KXIVariableDefList**) = 0;
  virtual KXRESULT GetScript(int32_t index, KXIScriptDef**) = 0;
  virtual KXRESULT GetScriptList(KXIScriptDefList**) = 0;
  virtual KXRESULT FindMatchingFunction(KXIString* name, KXIStringList* argumentTypes, KXIScriptDef**) = 0;
  virtual KXRESULT GetBinaryText(KXIString**) = 0;
  virtual KXRESULT GetNestedClassCount(int32_t*) = 0;
  virtual KXRESULT GetVariableCount(int32_t*) = 0;
  virtual KXRESULT GetScriptCount(int32_t*) = 0;
  KXI_PROPERTIES;
};

struct KXICardinalityDef : KXIUnknown {
  KXI_DEFINITION_ID(0x8E4CCE30, 0x95A5, 0xCF);
  virtual KXRESULT GetCardinality(int32_t*) = 0;
  virtual KXRESULT GetBounds(int32_t index, KXIArrayBounds**) = 0;
  virtual KXRESULT GetBoundsList(KXIArrayBoundsList**) = 0;
  virtual KXRESULT GetDimensionCount(int32_t*) = 0;
};

struct KXIScriptDef : KXIUnknown {
  KXI_DEFINITION_ID(0x62FE9CE0, 0x95A5, 0xCF);
  virtual KXRESULT GetName(KXIString**) = 0;
  virtual KXRESULT GetSignature(KXIString**) = 0;
  virtual KXRESULT GetKind(int32_t*) = 0;
  virtual KXRESULT GetReturnType(KXITypeDef**) = 0;
  virtual KXRESULT GetReturnCardinality(KXICardinalityDef**) = 0;
  virtual KXRESULT GetVtableId(int32_t*) = 0;
  virtual KXRESULT GetSource(KXIString**) = 0;
  virtual KXRESULT IsScripted(int32_t*) = 0;
  virtual KXRESULT IsLocallyDefined(int32_t*) = 0;
  virtual KXRESULT IsLocallyScripted(int32_t*) = 0;
  virtual KXRESULT GetExternalUserFunction(KXIString**) = 0;
  virtual KXRESULT GetSystemFunction(KXIString**) = 0;
  virtual KXRESULT GetAliasName(KXIString**) = 0;
  virtual KXRESULT GetEventIdName(KXIString**) = 0;
  virtual KXRESULT GetEventId(int32_t*) = 0;
  virtual KXRESULT IsRPCFunction(int32_t*) = 0;
  virtual KXRESULT IsExternalEvent(int32_t*) = 0;
  virtual KXRESULT GetArgumentCount(int32_t*) = 0;
  virtual KXRESULT GetArgument(int32_t index, KXIVariableDef**) = 0;
  virtual KXRESULT GetArgumentList(KXIVariableDefList**) = 0;
  virtual KXRESULT GetLocalVariableCount(int32_t*) = 0;
  virtual KXRESULT GetLocalVariable(int32_t index, KXIVariableDef**) = 0;
  virtual KXRESULT GetLocalVariableList(KXIVariableDefList**) = 0;
  virtual KXRESULT GetAccess(int32_t*) = 0;
  KXI_PROPERTIES;
  virtual KXRESULT CopyArguments(KXIVariableDefList**) = 0;
  virtual KXRESULT GetExceptionCount(int32_t*) = 0;
};

struct KXIVariableDef : KXIUnknown {
  KXI_DEFINITION_ID(0x302C9280, 0x95A5, 0xCF);
  virtual KXRESULT GetName(KXIString**) = 0;
  virtual KXRESULT GetTypeDef(KXITypeDef**) = 0;
  virtual KXRESULT GetKind(int32_t*) = 0;
  virtual KXRESULT GetCardinality(KXICardinalityDef**) = 0;
  virtual KXRESULT GetInitialValue(KXIValue**) = 0;
  virtual KXRESULT OverridesAncestorValue(int32_t*) = 0;
  virtual KXRESULT GetReadAccess(int32_t*) = 0;
  virtual KXRESULT GetWriteAccess(int32_t*) = 0;
  virtual KXRESULT IsConstant(int32_t*) = 0;
  virtual KXRESULT GetCallingConvention(int32_t*) = 0;
  virtual KXRESULT IsUserDefined(int32_t*) = 0;
  virtual KXRESULT IsControl(int32_t*) = 0;
  virtual KXRESULT HasApplicationClass(int32_t*) = 0;
  virtual KXRESULT GetDimensionCount(int32_t*) = 0;
  virtual KXRESULT GetBoundsKind(int32_t*) = 0;
  KXI_PROPERTIES;
};

// ---- Sessions and instances

struct KXIException : KXIUnknown {
  KXI_MODEL_ID(0x36);
  virtual KXRESULT GetMessage(KXIString** replaced) = 0;  // releases the string that was there
  virtual KXRESULT SetMessage(KXIString*) = 0;
  virtual KXRESULT Clone(KXIException**) = 0;
  KXI_END(KXIException);
};

// Through this, a host provides services to getcontextservice.
struct KXIHostContext : KXIUnknown {
  virtual KXRESULT CreateInstance(KXIRuntime*, const char16_t* name, KXIRuntimeInstance* asking,
                                  KXIRuntimeInstance** made) = 0;
};

struct KXIContext : KXIUnknown {
  KXI_MODEL_ID(0x71);
  virtual KXRESULT CreateInstance(KXISession*, KXIString* name, KXIInstance* asking, KXIInstance**) = 0;
  KXI_END(KXIContext);
};
struct KXIContextRuntime : KXIUnknown {
  KXI_MODEL_ID(0x72);
  virtual KXRESULT GetHostContext(KXIHostContext**) = 0;
};

// Its members are the public fields and functions that the application declares, by their names in lower case. Any
// thread can call it, one at a time.
struct KXIInstance : KXIUnknown {
  KXI_MODEL_ID(0x31);
  virtual KXRESULT GetPropertyByName(KXIString*, KXIValue**) = 0;
  virtual KXRESULT SetPropertyByName(KXIString*, KXIValue*) = 0;
  virtual KXRESULT BeginCall() = 0;  // no garbage is collected until EndCall
  // The last three may be null. KXUtil_GetErrorInfo describes an error of the script.
  virtual KXRESULT InvokeByName(KXIString*, KXIArgument* const*, int32_t count, KXIValue** result, KXIException**,
                                int32_t* wrongArgument) = 0;
  virtual KXRESULT EndCall() = 0;
  virtual KXRESULT GetPropertyById(int32_t, KXIValue**) = 0;
  virtual KXRESULT SetPropertyById(int32_t, KXIValue*) = 0;
  virtual KXRESULT InvokeById(int32_t, KXIArgument* const*, int32_t count, KXIValue** result, KXIException**,
                              int32_t* wrongArgument) = 0;
  virtual KXRESULT GetIdsOfNames(KXIString* const* names, int32_t count, int32_t* ids) = 0;  // a member's comes first
  virtual KXRESULT GetSession(KXISession**) = 0;
  virtual KXRESULT Reserved13(KXIUnknown**) = 0;
  virtual KXRESULT GetContext(KXIContext**) = 0;
  virtual KXRESULT Clone(KXIInstance**) = 0;
  KXI_END(KXIInstance);
};
// Queried for this, an instance of a result set returns the IDispatch (kx/com.h) of a new recordset of its rows.
constexpr KXIID KXIID_Recordset = {0x48035E39, 0x74DF, 0x11D2, {0xBF, 0x98, 0x00, 0xC0, 0x4F, 0x79, 0x50, 0x22}};
struct KXIInstanceRuntime : KXIUnknown {
  KXI_MODEL_ID(0x39);
  virtual KXRESULT IsInRuntime(KXIRuntime*, int32_t*) = 0;
  virtual KXRESULT GetRuntimeInstance(KXIRuntimeInstance**) = 0;
};

// Its runtime starts when it is first needed.
struct KXISession : KXIUnknown {
  KXI_MODEL_ID(0x30);
  virtual KXRESULT CreateInstanceByName(KXIString*, KXIInstance**) = 0;
  virtual KXRESULT FindClassDefinition(KXIString*, KXIClassDef**) = 0;
  virtual KXRESULT FindTypeDefinition(KXIString*, KXITypeDef**) = 0;
  virtual KXRESULT FindScriptDefinition(KXIString*, KXIScriptDef**) = 0;
  virtual KXRESULT GetContext(KXIContext**) = 0;
  virtual KXRESULT GetLibraryList(KXIString**) = 0;
  virtual KXRESULT GetRuntime(KXIRuntime**) = 0;
  KXI_END(KXISession);
};
// Bits 0 to 6 of what the started runtime's scripts may not do.
struct KXISessionOptions : KXIUnknown {
  KXI_MODEL_ID(0x73);
  virtual KXRESULT GetOption(uint32_t index, int32_t*) = 0;
  virtual KXRESULT SetOption(uint32_t index, int32_t) = 0;
};
struct KXISessionRuntime : KXIUnknown {
  KXI_MODEL_ID(0x38);
  virtual KXRESULT WrapInstance(KXIRuntimeInstance*, KXIInstance**) = 0;
  virtual KXRESULT GetRuntime(KXIRuntime**) = 0;
  virtual KXRESULT Start() = 0;
  virtual KXRESULT Shutdown() = 0;  // fails while one of its scripts runs
};

// ---- Generators: libraries that turn projects into components, and are registered by their class ids

struct KXIGenerator : KXIUnknown {
  KXI_MODEL_ID(0x46);
  virtual KXRESULT Reserved3() = 0;
  virtual KXRESULT GetDisplayName(KXIString**) = 0;
};
struct KXIGeneratorFactory : KXIUnknown {
  virtual KXRESULT CreateGenerator(const KXCLSID&, KXIUnknown**) = 0;
};
struct KXIGeneratorEnumerator : KXIUnknown {
  KXI_MODEL_ID(0x49);
  virtual KXRESULT First(KXIGenerator**) = 0;
  virtual KXRESULT Next(KXIGenerator**) = 0;
  virtual KXRESULT Count(int32_t*) = 0;
  KXI_END(KXIGeneratorEnumerator);
};
struct KXIGeneratorRegistry : KXIUnknown {
  KXI_MODEL_ID(0x48);
  virtual KXRESULT Register(const KXCLSID&, KXIString* library, int32_t objectKind) = 0;
  virtual KXRESULT Unregister(const KXCLSID&) = 0;
  virtual KXRESULT Enumerate(int32_t objectKind, KXIGeneratorEnumerator**) = 0;
  virtual KXRESULT CreateGenerator(const KXCLSID&, KXIUnknown**) = 0;
  KXI_END(KXIGeneratorRegistry);
};

// ---- Factories. Those that end in Runtime take the runtime's own data.

extern "C" {
#pragma GCC visibility push(default)

KXRESULT CreateKXIString(const char16_t*, KXIString**);
KXRESULT CreateKXIStringList(KXIStringList**);
KXRESULT CreateKXIArrayBoundsList(KXIArrayBoundsList**);
KXRESULT CreateKXIArrayBounds(int32_t lower, int32_t upper, KXISession*, KXIArrayBounds**);

KXRESULT CreateKXIBlob(uint32_t length, const void* bytes, KXIBlob**);
KXRESULT CreateKXIBlobRuntime(const void* block, KXIBlobRuntime**);
KXRESULT CreateKXIDecimal(KXIDecimal**);
KXRESULT CreateKXIDecimalRuntime(const void* decimal, KXIDecimalRuntime**);
KXRESULT CreateKXIDate(int16_t year, uint8_t month, uint8_t day, KXIDate**);
KXRESULT CreateKXIDateToday(KXIDate**);
KXRESULT CreateKXIDateRuntime(const KXIDateRecord*, KXIDateRuntime**);
KXRESULT CreateKXITime(uint8_t hour, uint8_t minute, uint8_t second, KXITime**);
KXRESULT CreateKXITimeNow(KXITime**);
KXRESULT CreateKXITimeRuntime(const KXIDateRecord*, KXITimeRuntime**);
KXRESULT CreateKXIDateTime(KXIDate*, KXITime*, KXIDateTime**);
KXRESULT CreateKXIDateTimeRuntime(const KXIDateRecord*, KXIDateTimeRuntime**);

KXRESULT CreateKXIValue(int32_t kind, KXISession*, KXIValue**);  // null, but a boolean is false
KXRESULT CreateKXIValueRuntime(KXINode*, KXISession*, KXIValueRuntime**);
KXRESULT CreateKXIArgument(KXIValue*, int32_t mode, KXIArgument**);
KXRESULT CreateKXIArray(KXIArrayBoundsList*, int32_t kind, KXISession*, KXIArray**);
KXRESULT CreateKXIUnboundedArray(KXIArrayBoundsList*, int32_t kind, KXISession*, KXIArray**);
KXRESULT CreateKXIArrayOfObject(KXIArrayBoundsList*, KXIString* className, KXISession*, KXIArray**);
KXRESULT CreateKXIUnboundedArrayOfObject(KXIArrayBoundsList*, KXIString* className, KXISession*, KXIArray**);
KXRESULT CreateKXIArrayRuntime(KXINode*, KXISession*, KXIArrayRuntime**);

// Libraries are separated by ";". Application and context may be null; the context must support KXIContextRuntime.
KXRESULT CreateKXISession(KXIString* application, KXIString* libraries, int32_t pcode, KXIUnknown* context,
                          KXISession**);
KXRESULT CreateKXISessionRuntime(KXIRuntime*, KXISessionRuntime**);
KXRESULT CreateKXIContextRuntime(KXIHostContext*, KXIContextRuntime**);
KXRESULT CreateKXIInstanceByName(KXIString* className, KXISession*, KXIInstance**);
// These two copy an object that already has a reference.
KXRESULT CreateKXIInstanceByID(KXIRuntimeInstance*, KXISession*, KXIInstance**);
KXRESULT CreateKXIInstanceRuntime(KXIRuntimeInstance*, KXISession*, KXIInstanceRuntime**);
KXRESULT CreateKXIException(KXIString* message, KXIException**);

// In a session of their own, which ends with the last definition that came from it.
KXRESULT CreateKXIClassDef(KXIString* name, KXIString* libraries, KXIClassDef**);
KXRESULT CreateKXITypeDef(KXIString* name, KXIString* libraries, KXITypeDef**);
KXRESULT CreateKXIScriptDef(KXIString* name, KXIString* libraries, KXIScriptDef**);
KXRESULT CreateKXIClassDefList(KXIClassDefList**);
KXRESULT CreateKXIVariableDefList(KXIVariableDefList**);
KXRESULT CreateKXIScriptDefList(KXIScriptDefList**);

KXRESULT CreateKXIGeneratorRegistry(KXIGeneratorRegistry**);
KXRESULT CreateKXIGeneratorFactory(KXIGeneratorFactory**);  // a generator's library defines it

// ---- Utilities

KXRESULT KXUtil_StringForKXIID(const KXIID&, KXIString**);  // "{08851B54-9A48-11D0-98B6-00805F8A0DA5}"
KXRESULT KXUtil_StringForKXCLSID(const KXCLSID&, KXIString**);
KXRESULT KXUtil_KXIIDForString(KXIString*, KXIID*);
KXRESULT KXUtil_KXCLSIDForString(KXIString*, KXCLSID*);
int32_t KXUtil_IsEqualKXIID(const KXIID&, const KXIID&);
int32_t KXUtil_IsEqualKXCLSID(const KXCLSID&, const KXCLSID&);
KXRESULT KXUtil_CopyKXIID(KXIID* to, const KXIID& from);
KXRESULT KXUtil_CopyKXCLSID(KXCLSID* to, const KXCLSID& from);
KXRESULT KXUtil_DescriptionFor(KXRESULT, KXIString**);
KXRESULT KXUtil_ReplaceLibraryPathsIn(KXIString* libraries, KXIString* folder, KXIString**);
// Gets and removes the thread's last error of a script, "TEXT : NUMBER :"; fails if there is none. The source may be
// null.
KXRESULT KXUtil_GetErrorInfo(KXIString** description, KXIString** source);

#pragma GCC visibility pop
}

#endif
