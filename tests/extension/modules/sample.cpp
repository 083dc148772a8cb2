// An extension that uses the session as it should, built for wide and for multibyte text. Its functions `check_...`
// answer "ok", or the lines of what they have found otherwise.
#include <kx/extension.h>

#include <cstring>
#include <string>

namespace {

#define T KX_TEXT
// Notes the number of the failing line after a blank and goes on, so one run gathers all failures.
// The comma with 0 only gives the right side of || a value.
#define CHECK(condition) (void)((condition) || (failed += " " + std::to_string(__LINE__), 0))
using Text = std::basic_string<KXChar>;

// Narrow text in both builds; `check` converts it when it answers.
thread_local std::string failed;
// Calc and Echo count one for each object, but Rows counts one for each reference, so a reference
// that isn't given back shows up here as well.
thread_local int32_t natives = 0;  // that are alive

// Compares by content and heeds case. A null `a` is simply different, which lets results of the
// session go in unchecked; `b` must not be null.
bool same(const KXChar* a, const KXChar* b) { return a && Text(a) == b; }
// Works only for a class that has the name of its group. n_calc is therefore looked up through the
// current group instead.
KXClass* find(KXSession* s, const KXChar* name, int32_t kind = KXG_USER_OBJECT) {
  return s->FindClass(s->FindGroup(name, kind), name);
}

// Ties a call info to a scope: the constructor fills it and the destructor frees it, so its
// arguments hold on to their objects until the end of the block. It can be invoked several times
// with the same arguments.
struct Call : KXCallInfo {
  Call(KXSession* s, KXClass* type, const KXChar* name, bool event = false)
      : s(s), type(type), id(s->GetMethodID(type, name, event, T(""), false)) {
    CHECK(s->InitCallInfo(type, id, this) == KXR_OK);
  }
  ~Call() { s->FreeCallInfo(this); }
  // An index out of range gives null, which check_calls tries with 2 and -1.
  IKX_Value* operator[](int i) { return args->GetAt(i); }
  // Without an object the function is invoked on the class, as global and system functions need
  // it.
  int32_t on(KXObject* o) { return o ? s->InvokeObjectFunction(o, id, this) : s->InvokeClassFunction(type, id, this); }
  KXSession* const s;
  KXClass* const type;
  const KXId id;
};

void check_lookups(KXSession* s, KXObject* o) {
  KXClass* const type = s->GetClass(o);
  // Lookups ignore case, while the names that come back are in lower case.
  CHECK(type == find(s, T("N_Data")) && same(s->GetClassName(type), T("n_data")));
  CHECK(same(s->GetClassName(s->GetSuperclass(type)), T("n_base")));
  CHECK(s->GetSystemClass(type) == s->FindClass(s->GetSystemGroup(), T("nonvisualobject")));
  CHECK(!s->FindGroup(T("n_data"), KXG_WINDOW) && !s->FindClass(s->GetCurrGroup(), nullptr));
  CHECK(s->IsAutoInstantiate(find(s, T("s_point"), KXG_STRUCTURE)) && !s->IsAutoInstantiate(type));
  const KXId shaped = s->GetMethodID(type, T("Shaped"), false, T(""), true);
  // The leading blank, the capitals and the blanks within the bounds must not matter here.
  const KXChar* const types = T(" REF long, readonly string[], integer[2 to 5, -1 to 1]");
  CHECK(shaped != KX_NO_ID && shaped == s->GetMethodIDByArgTypes(type, T("shaped"), false, types));
  // This text leaves out `readonly` and says `from` in place of `to`, so no method may match.
  CHECK(s->GetMethodIDByArgTypes(type, T("shaped"), false, T("ref long, string[], integer[2 from 5]")) == KX_NO_ID);
  CHECK(s->GetMethodID(type, T("getprice"), false, T(""), true) == KX_NO_ID);
  // The third argument keeps functions and events apart: constructor isn't found among the
  // functions, but the next check finds it as an event, by its name and by its event id.
  CHECK(s->GetMethodID(type, T("constructor"), false, T(""), false) == KX_NO_ID);
  CHECK(s->GetEventID(type, T("kxm_constructor")) == s->GetMethodID(type, T("constructor"), true, T(""), false));
  CHECK(s->GetEnumItemValue(T("e_side"), T("Right_Side")) == 5 && s->GetEnumItemValue(T("e_side"), T("up")) == -1);
  CHECK(same(s->GetEnumItemName(T("e_side"), 5), T("right_side")) && !s->GetEnumItemName(T("nothing"), 5));
}

void check_fields(KXSession* s, KXObject* o) {
  KXClass* const type = s->GetClass(o);
  const auto id = [&](const KXChar* name) { return s->GetFieldID(type, name); };
  KXBool null = 0;
  // An inherited field has the same id in the class and in its ancestor.
  CHECK(id(T("count")) == s->GetFieldID(s->GetSuperclass(type), T("COUNT")) && id(T("none")) == KX_NO_ID);
  // The number of fields, taken as an id, is just past the last plain field and has no name.
  CHECK(same(s->GetFieldName(type, id(T("name"))), T("name")) && !s->GetFieldName(type, KXId(s->GetNumOfFields(type))));
  CHECK(s->GetIntField(o, id(T("count")), &null) == -7 && !null && s->SetIntField(o, id(T("count")), 8) == KXR_OK);
  CHECK(s->SetDoubleField(o, id(T("name")), 1) == KXR_TYPE_MISMATCH);
  KXString* const name = s->GetStringField(o, id(T("name")));
  s->SetFieldToNull(o, id(T("name")));
  // The field keeps its string when it becomes null, so the handle fetched before is still the one
  // it answers with, and can be written through.
  CHECK(s->GetStringField(o, id(T("name")), &null) == name && null && !s->SetString(name, T("größer €")));
  // The text has 8 characters, and the multibyte build must answer 8 too, however many bytes its
  // letters take there.
  CHECK(same(s->GetString(name), T("größer €")) && s->GetStringLength(name) == 8);
  s->SetLongField(o, id(T("side")), 5);
  s->SetFieldToNull(o, id(T("big")));
  CHECK(!s->GetLongLongField(o, id(T("big")), &null) && null && s->IsFieldNull(o, id(T("big"))));

  // Only a field of type any gives a value here. The field `count` holds 8, and still the answer
  // is no value and null.
  CHECK(!s->GetFieldAsValue(o, id(T("count")), &null) && null);
  s->SetDoubleField(o, id(T("thing")), 2.5);
  CHECK(s->GetFieldType(type, id(T("thing"))) == KXT_ANY && s->GetFieldAsValue(o, id(T("thing")))->GetDouble() == 2.5);

  // The fields level and price have ids of their own, which start at 0x8000. Of the two, level
  // refuses to be written.
  CHECK(id(T("level")) == 0x8000 && id(T("price")) == 0x8001 && s->GetFieldType(type, 0x8001) == KXT_DECIMAL);
  KXDecimal* const price = s->NewDecimal();
  s->SetDecimal(price, T("12.345"));
  CHECK(s->SetDecimalField(o, id(T("price")), price) == KXR_OK && s->SetLongField(o, 0x8000, 1) == KXR_READ_ONLY);
  const KXChar* const text = s->GetDecimalString(s->GetDecimalField(o, id(T("price"))));
  // 12.345 comes back as 12.35, so it has been rounded to two places on its way through the field.
  CHECK(same(text, T("12.35")) && s->GetLongField(o, id(T("level"))) == 3);
  s->ReleaseDecimalString(text);

  KXClass* const point_class = find(s, T("s_point"), KXG_STRUCTURE);
  KXObject* const point = s->NewObject(point_class);
  s->SetLongField(point, s->GetFieldID(point_class, T("x")), 4);
  // A structure is assigned by value, so the field answers with an object other than `point`.
  CHECK(s->SetObjectField(o, id(T("at")), point) == KXR_OK && s->GetObjectField(o, id(T("at"))) != point);
  CHECK(s->SetObjectField(o, id(T("other")), point) == KXR_TYPE_MISMATCH);
  CHECK(s->SetObjectField(o, id(T("other")), s->NewObject(type)) == KXR_OK && s->IsFieldObject(type, id(T("other"))));

  KXGroup* const group = s->FindGroup(T("n_data"), KXG_USER_OBJECT);
  const KXId made = s->GetSharedVarID(group, T("made")), title = s->GetGlobalVarID(T("Title"));
  CHECK(s->GetSharedVarType(group, made) == KXT_LONG && s->GetLongSharedVar(group, made) == 2);
  CHECK(!s->IsSharedVarArray(group, made) && !s->IsSharedVarObject(group, made) && !s->IsSharedVarNull(group, made));
  s->SetSharedVarToNull(group, made);
  // The 2 is put back, so the shared variable is again what the check above expects.
  CHECK(s->IsSharedVarNull(group, made) && !s->SetLongSharedVar(group, made, 2));
  CHECK(same(s->GetString(s->GetStringGlobalVar(title)), T("before")) && s->GetGlobalVarType(title) == KXT_STRING);
  s->SetGlobalVarToNull(title);
  CHECK(s->IsGlobalVarNull(title) && !s->IsGlobalVarArray(title) && !s->IsGlobalVarObject(title));
  // The title stays at "after", while the check above wants "before", so whoever runs this again
  // has to set it first.
  CHECK(!s->GetGlobalVarAsValue(title, &null) && null && !s->SetStringTextGlobalVar(title, T("after")));
  const KXId found = s->GetGlobalVarID(T("found"));
  CHECK(s->GetGlobalVarType(found) == KXT_ANY && s->IsGlobalVarArray(found) && !s->IsGlobalVarObject(found));
  // For a variable of type any, being an array or an object depends on what it holds now: it
  // starts with an array and changes with the assignment.
  CHECK(!s->SetObjectGlobalVar(found, o) && !s->IsGlobalVarArray(found) && s->IsGlobalVarObject(found));
}

void check_arrays(KXSession* s, KXObject* o) {
  // Each bound gives the upper end first: 1 to 2 and 0 to 2 make 2 * 3 = 6 items. The reversed one
  // would run from 3 to 1 and gets no array.
  const KXArrayBound bounds[] = {{2, 1}, {2, 0}}, reversed = {1, 3};
  const int32_t corner[] = {2, 0}, outside[] = {3, 0}, five = 5, six = 6;
  KXBool null = 0;
  KXArray* const grid = s->NewBoundedSimpleArray(KXT_STRING, 2, bounds);
  CHECK(s->GetArrayLength(grid) == 6 && !s->NewBoundedSimpleArray(KXT_INT, 1, &reversed));
  CHECK(!s->SetStringTextArrayItem(grid, corner, T("é")));
  CHECK(s->SetStringTextArrayItem(grid, outside, T("lost")) == KXR_INVALID_ARGUMENT);
  // Reading outside the bounds answers null, while writing there is an error.
  CHECK(s->IsArrayItemNull(grid, outside) && s->GetArrayItemType(grid, corner) == KXT_STRING);
  KXArrayInfo* const info = s->GetArrayInfo(grid);
  CHECK(!info->unbounded && info->dimensions == 2 && !std::memcmp(info->bounds, bounds, sizeof bounds));
  s->ReleaseArrayInfo(info);
  CHECK(s->SetArrayField(o, s->GetFieldID(s->GetClass(o), T("name")), grid) == KXR_TYPE_MISMATCH);
  CHECK(s->SetArrayField(o, s->GetFieldID(s->GetClass(o), T("grid")), grid) == KXR_OK);
  CHECK(s->SetArrayField(o, s->GetFieldID(s->GetClass(o), T("marks")), nullptr) == KXR_OK);

  const KXId sides = s->GetFieldID(s->GetClass(o), T("sides"));
  KXArray* const enumerated = s->GetArrayField(o, sides);
  // The array goes back into the very field it came from, which must not empty it on the way: item
  // 5 is read again below.
  CHECK(!s->SetLongArrayItem(enumerated, &five, 5) && !s->SetArrayField(o, sides, enumerated));
  CHECK(s->GetLongArrayItem(s->GetArrayField(o, sides), &five) == 5);

  KXArray* const list = s->NewUnboundedSimpleArray(KXT_INT);
  CHECK(s->SetLongArrayItem(list, &six, 1) == KXR_TYPE_MISMATCH && !s->SetIntArrayItem(list, &five, 9));
  // The refused write to item 6 has not lengthened the list. Writing item 5 makes the length 5,
  // and reading item 6 gives 0 with the null flag set.
  CHECK(s->GetArrayLength(list) == 5 && !s->GetIntArrayItem(list, &six, &null) && null);
  CHECK(!s->SetIntArrayItem(list, &six, 7) && s->GetArrayLength(list) == 6);
  KXArray* const things = s->NewUnboundedSimpleArray(KXT_ANY);
  // An acquired value can be had from an array of int too, but has to be released.
  // GetArrayItemAsValue gives one for the array of any and null for `list`.
  IKX_Value* const item = s->AcquireArrayItemValue(list, &five);
  s->SetArrayItemValue(things, &six, item);
  s->ReleaseValue(item);
  CHECK(s->GetArrayItemAsValue(things, &six)->GetInt() == 9 && !s->GetArrayItemAsValue(list, &five));
  // One item that is no number is enough for the field `marks` to refuse the whole array, and the
  // refusal must not leave an exception behind.
  s->SetStringTextArrayItem(things, &five, T("no number"));
  CHECK(s->SetArrayField(o, s->GetFieldID(s->GetClass(o), T("marks")), things) == KXR_TYPE_MISMATCH);
  CHECK(!s->HasExceptionThrown());
  // An array of the ancestor takes an object of the descendant, but not one of the system class,
  // which lies further up.
  KXArray* const objects = s->NewUnboundedObjectArray(s->GetSuperclass(s->GetClass(o)));
  CHECK(!s->SetObjectArrayItem(objects, &five, o) && s->GetObjectArrayItem(objects, &five) == o);
  CHECK(s->SetObjectArrayItem(objects, &six, s->NewObject(s->GetSystemClass(s->GetClass(o)))) == KXR_TYPE_MISMATCH);
}

void check_dates(KXSession* s, KXObject* o) {
  KXTime* const time = s->NewTime();
  int16_t year = 0, month = 0, day = 0, hour = 0, minute = 0;
  double second = 0;
  CHECK(!s->SetTime(time, 12, 30, 15.25) && !s->SplitTime(time, &hour, &minute, &second));
  // The refused hour 25 leaves the time as it was: its text below is still 12:30:15, without the
  // fraction of 15.25.
  CHECK(hour == 12 && minute == 30 && second == 15.25 && s->SetTime(time, 25, 0, 0) == KXR_INVALID_ARGUMENT);
  KXDateTime* const field = s->GetDateTimeField(o, s->GetFieldID(s->GetClass(o), T("stamp")));
  // A new date starts as 1 January 1900.
  CHECK(!s->SetDateTime(field, 2007, 3, 5, 10, 20, 30) && !s->SplitDate(s->NewDate(), &year, &month, &day));
  CHECK(year == 1900 && month == 1 && day == 1);
  const KXChar* const text = s->GetTimeString(time);
  CHECK(same(text, T("12:30:15")));
  s->ReleaseTimeString(text);
  KXDateTime* const copy = s->NewDateTime();
  CHECK(!s->CopyDateTime(copy, field) && !s->SplitDateTime(copy, &year, &month, &day, &hour, &minute, &second));
  // Copying from a plain time is accepted and replaces the whole value: the date falls back to
  // 1/1/1900 and the time becomes 12:30:15.
  CHECK(year == 2007 && second == 30 && !s->CopyDateTime(copy, reinterpret_cast<KXDateTime*>(time)));
  const KXChar* const both = s->GetDateTimeString(copy);
  CHECK(same(both, T("1/1/1900 12:30:15")) && !s->ReleaseDateTime(copy) && !s->ReleaseTime(time));
  // The text has a release of its own, which comes here after the value it was made from has been
  // released.
  s->ReleaseDateTimeString(both);
  KXBlob* const blob = s->NewBlob("x", 1);
  // After its release the handle still answers: the length is 0, and it takes new bytes.
  CHECK(!s->ReleaseBlob(blob) && !s->GetBlobLength(blob) && !s->SetBlob(blob, "a\0b", 3));
  CHECK(!std::memcmp(s->GetBlob(blob), "a\0b", 3));
  // The data behind the handle are the length in four bytes, lowest first, and then the content:
  // 3, 0, 0, 0, 'a', 0, 'b' make the 7 bytes compared.
  CHECK(s->GetBlobLength(blob) == 3 && !std::memcmp(s->GetHandleData(blob), "\3\0\0\0a\0b", 7));
}

void check_calls(KXSession* s, KXObject* o) {
  KXClass* const type = s->GetClass(o);
  Call change(s, type, T("change"));
  change[0]->SetInt(20);
  change[1]->SetStringText(T("mine"));
  CHECK(change[1]->SetLong(1) == KXR_TYPE_MISMATCH && !change[2] && !change[-1] && change[0]->IsByRef());
  // The argument is passed by reference and kept between the two calls, so 20 has become 22.
  CHECK(!change.on(o) && !change.on(o) && change[0]->GetInt() == 22 && change.result->GetDouble() == 5.5);
  CHECK(same(s->GetString(change[1]->GetString()), T("mine")));
  CHECK(s->InvokeObjectFunction(o, KX_NO_ID, &change) == KXR_INVALID_METHOD_ID);
  // The added argument makes this call info useless for the method, so this has to be its last
  // use.
  CHECK(!s->AddLongArgument(&change, 1) && change.on(o) == KXR_WRONG_ARG_COUNT);

  Call global(s, find(s, T("f_describe"), KXG_FUNCTION), T("f_describe"));
  // The first value settles the type of an argument that is any: after the integer, a long is
  // refused.
  CHECK(!global[0]->SetInt(1) && global[0]->SetLong(1) == KXR_TYPE_MISMATCH && !global.on(nullptr));
  CHECK(same(s->GetString(global.result->GetString()), T("integer")));

  Call fail(s, type, T("fail"));
  // The call itself reports success; that the script has thrown can only be learnt from the
  // session.
  CHECK(!fail.on(o) && s->HasExceptionThrown());
  // Fetched before ClearException, after which the session has no exception to give.
  KXObject* const thrown = s->GetException();
  s->ClearException();
  CHECK(!s->HasExceptionThrown() && same(s->GetClassName(s->GetClass(thrown)), T("dividebyzeroerror")));
}

void check_frames(KXSession* s, KXObject* o) {
  KXClass* const counted = s->FindClass(s->GetCurrGroup(), T("n_calc"));
  Call collect(s, s->FindClass(s->GetSystemGroup(), T("systemfunctions")), T("garbagecollect"));
  // Collects what earlier calls have left over, so that the counts below change only with the
  // objects made here.
  collect.on(nullptr);
  const int32_t before = natives, level = s->PushLocalFrame();
  KXObject *kept = s->NewObject(counted), *in_block = s->NewObject(counted);
  // Nothing but the local frame holds this third object, so it is the one that must go with the
  // frame.
  s->NewObject(counted);
  CHECK(natives == before + 3 && s->IsNativeObject(kept) && !s->IsNativeObject(o) && s->PushLocalFrame() == level + 1);
  // Two references are added and one is removed, so one is left to keep the object alive when the
  // frames are popped.
  s->AddLocalRef(kept);
  s->AddLocalRef(kept);
  s->RemoveLocalRef(kept);
  {
    Call block(s, find(s, T("f_describe"), KXG_FUNCTION), T("f_describe"));
    block[0]->SetObject(in_block);
    s->PopLocalFrame();
    s->PopLocalFrame();
    collect.on(nullptr);
    // Of the three, `kept` lives on by its added reference and `in_block` by being an argument of
    // `block`. The third has been collected.
    CHECK(natives == before + 2);
  }
  // The end of the block has freed `in_block`, and this drops the last reference to `kept`. No
  // collection runs before the check, so both must end at once.
  s->RemoveLocalRef(kept);
  CHECK(natives == before);
  s->SetProp(T("Key"), o);
  // The object of `kept` has ended by now, and the pointer serves only for comparison. A second
  // value replaces the first, and keys, unlike names, heed case.
  s->SetProp(T("Key"), kept);
  CHECK(s->GetProp(T("Key")) == kept && !s->GetProp(T("key")) && !s->ProcessMessage());
}

// Two rows: values of all kinds, then nulls.
struct Rows final : IKX_ResultSetAccessor {
  static constexpr uint16_t types[] = {KXT_INT, KXT_STRING, KXT_DECIMAL, KXT_DATETIME, KXT_DOUBLE};
  static constexpr KXItemDateTime stamp = {{2007, 3, 5, 0}, {10, 20, 30, 0, 0}};
  // Starts at 0, so the first AddRef makes the object owned, and the Release that gets back to 0
  // deletes it.
  int references = 0;
  void AddRef() override {
    ++references;
    ++natives;
  }
  void Release() override {
    --natives;
    if (!--references) delete this;
  }
  uint32_t GetRowCount() override { return 2; }
  uint32_t GetColumnCount() override { return std::size(types); }
  // Columns count from 1, so column 1 is called "a" and column 5 "e". A caller may pass null for
  // what it doesn't want.
  void GetColumnMetaData(uint32_t column, char16_t* name, uint32_t* type, uint32_t* size) override {
    if (name) {
      name[0] = char16_t(u'a' + column - 1);
      name[1] = 0;
    }
    if (type) *type = types[column - 1];
    if (size) *size = column == 3 ? 2 : 20;
  }
  bool GetItemData(uint32_t row, uint32_t column, IKX_ItemDataReceiver* to) override {
    // The subtraction is unsigned: column 0 wraps to the largest number and is refused together
    // with those above 5.
    if (column - 1 >= std::size(types)) return false;
    const int16_t small[] = {-2, 0x1234};
    const double real = 0.5;
    // For texts the size is the number of characters with the closing zero, so "abc" has 4 and
    // "1.50" has 5. The size of `small` covers only the -2; the number behind it would give away a
    // receiver that reads on.
    const std::pair<uint32_t, const void*> items[] = {{2, small}, {4, u"abc"}, {5, u"1.50"}, {20, &stamp}, {8, &real}};
    row == 2 ? to->SetNull() : to->SetData(items[column - 1].first, items[column - 1].second);
    return true;
  }
};

void check_rows(KXSession* s, KXObject*) {
  // Turns whatever arrives into plain bytes, so that the rows themselves and the result set made
  // of them can be compared item by item.
  struct Bytes final : IKX_ItemDataReceiver {
    std::string got;
    void SetNull() override { got = "null"; }
    void SetData(uint32_t size, const void* data) override { got.assign(static_cast<const char*>(data), size); }
  } mine, back;
  // Not deleted here, because the references of the result set decide when it ends. The direct
  // calls below rely on `again` still holding it.
  Rows* const rows = new Rows;
  IKX_ResultSetAccessor* const again = s->GetResultSet(s->CreateResultSet(rows));
  CHECK(again->GetRowCount() == 2 && again->GetColumnCount() == 5 && !again->GetItemData(1, 6, &back));
  // Runs through both rows of five columns: i = 7 is row 2, column 3.
  for (uint32_t i = 0; i < 10; ++i)
    CHECK(rows->GetItemData(i / 5 + 1, i % 5 + 1, &mine) && again->GetItemData(i / 5 + 1, i % 5 + 1, &back) &&
          mine.got == back.got);
  s->ReleaseResultSet(again);
}

// Answers with the name of the function and its first argument.
struct Echo final : IKX_Marshaler {
  Echo() { ++natives; }
  int32_t Invoke(KXSession* s, KXObject* proxy, const KXChar* method, KXCallInfo* call) override {
    // Fails also if the proxy doesn't lead back to this very object.
    if (same(method, T("fail")) || s->GetProxyNativeObject(proxy) != this) return -1;
    if (same(method, T("change"))) {
      // Writes the running count of calls back through the first argument, so a caller can see
      // that it is passed by reference.
      call->args->GetAt(0)->SetInt(++calls);
      return call->result->SetDouble(0.25);
    }
    ++calls;
    call->result->SetStringText(method);
    return KXR_OK;
  }
  const void* GetModuleHandle() override { return KX_ThisModule(); }
  void Destroy() override {
    --natives;
    delete this;
  }
  int16_t calls = 0;
};

class Calc final : public IKX_Object {
 public:
  Calc() { ++natives; }
  void Destroy() override {
    --natives;
    delete this;
  }

  // The numbers are the places of the functions in KXX_GetDescription, from of_add with 0 to
  // settle with 14. A function put in between shifts all the cases after it.
  int32_t Invoke(KXSession* s, KXObject*, uint16_t method, KXCallInfo* call) override {
    // Fetched for every method, even those without arguments such as held or rows, whose cases
    // don't touch it.
    IKX_Value *const a = call->args->GetAt(0), *const result = call->result;
    // clang-format off
    switch (method) {
      case 0: return result->SetLong(a->GetLong() + call->args->GetAt(1)->GetLong());
      case 1: return a->SetLong(2 * a->GetLong());
      case 2: return -1;
      // The joined text is a temporary that lives until the end of the statement, long enough for
      // SetStringText to read it.
      case 3: return result->SetStringText((T("«") + Text(s->GetString(a->GetString())) + T("»")).c_str());
      case 4: s->SetValue(result, a); return KXR_OK;
      case 5: return result->SetLong(scribble(s, call->args));
      case 6: return check(s, a->GetLong(), call->args->GetAt(1)->GetObject(), result);
      // The acquired value outlives this call. The function held hands it on and gives it back, so
      // it needs a hold before it.
      case 7: held_ = s->AcquireValue(a); return KXR_OK;
      case 8: s->SetValue(result, held_);
s->ReleaseValue(held_);
return KXR_OK;
      // Success is the right answer although something is thrown, since the exception goes by way
      // of the session.
      case 9: s->ThrowException(a->GetObject()); return KXR_OK;
      case 10: return result->SetObject(s->CreateResultSet(new Rows));
      case 11: {
        KXObject* const proxy = s->NewProxyObject(find(s, T("n_data")));
        s->SetProxyNativeObject(proxy, new Echo); return result->SetObject(proxy);
      }
      // Takes the class from the call info, so the function needn't look up its own result type.
      case 12: return result->SetObject(s->NewObject(call->resultClass));
      case 13: return result->SetDecimal(a->GetDecimal());
      case 14: {
        // Once the argument holds a string it refuses a long, but must still take another string.
        const bool refuses = !a->SetStringText(T("text")) && a->SetLong(1) == KXR_TYPE_MISMATCH;
        return result->SetBoolean(refuses && !a->SetStringText(T("again")));
      }
      default: return result->SetLong(method);
    }
    // clang-format on
  }

 private:
  // Writes to all its arguments, and answers how many refuse.
  static int32_t scribble(KXSession* s, IKX_ValueList* args) {
    const int32_t first = 1;
    int32_t refused = 0;
    for (int i = 0; i < args->GetCount(); ++i) {
      IKX_Value* const v = args->GetAt(i);
      refused +=
          KXR_READ_ONLY == (v->IsArray()    ? s->SetLongArrayItem(v->GetArray(), &first, 99)
                            : v->IsObject() ? s->SetLongField(v->GetObject(), s->GetFieldID(v->GetClass(), T("x")), 99)
                                            : s->SetString(v->GetString(), T("99")));
    }
    return refused;
  }

  static int32_t check(KXSession* s, int32_t which, KXObject* o, IKX_Value* result) {
    // The order sets the numbers a test passes: 1 is check_lookups and 7 is check_rows. Nothing
    // outside 1 to 7 may be passed.
    constexpr void (*checks[])(KXSession*, KXObject*) = {check_lookups, check_fields, check_arrays, check_dates,
                                                         check_calls,   check_frames, check_rows};
    // The text outlives a call on its thread, so an earlier check's failures would show up again
    // without this.
    failed.clear();
    checks[which - 1](s, o);
    // The failures are only digits and blanks, so copying them character by character is enough to
    // widen them.
    return result->SetStringText(failed.empty() ? T("ok") : Text(failed.begin(), failed.end()).c_str());
  }

  IKX_Value* held_ = nullptr;
};

}  // namespace

uint32_t KXX_GetVersion() { return KX_VERSION; }

// The class is announced first and then defined in other letters, which must be taken as the same
// name.
const KXChar* KXX_GetDescription() {
  return T(
      "forward\n"
      "class n_calc from nonvisualobject\n"
      "end forward\n"
      "CLASS n_calc FROM NonVisualObject\n"
      "function long of_add(long a, long b)\n"
      "subroutine of_twice(ref long v)\n"
      "function string of_fail()\n"
      "function string quoted(string text)\n"
      "function any same(any v)\n"
      "function long scribble(string a, readonly string b, ref string c, long d[], readonly long e[], ref long f[3], "
      "structure g)\n"
      "function string check(long which, nonvisualobject subject)\n"
      "subroutine hold(any v)\n"
      "function any held()\n"
      "subroutine raise(throwable e)\n"
      "function resultset rows()\n"
      "function nonvisualobject proxy()\n"
      "function n_calc another()\n"
      "function decimal exact(decimal d)\n"
      "function boolean settle(ref any v)\n"
      "event ue_on kxm_custom01\n"
      "end class\n"
      "globalfunctions\n"
      "function long f_natives()\n"
      "end globalfunctions\n");
}

int32_t KXX_CreateNonVisualObject(KXSession*, KXObject*, const KXChar* name, IKX_Object** made) {
  if (!same(name, T("n_calc"))) return KXR_INVALID_ARGUMENT;
  *made = new Calc;
  return KXR_OK;
}

int32_t KXX_InvokeGlobalFunction(KXSession*, const KXChar* name, KXCallInfo* call) {
  // Answers for the calling thread alone, because the counter is thread_local.
  return same(name, T("f_natives")) ? call->result->SetLong(natives) : int32_t(KXR_INVALID_ARGUMENT);
}

// A host that wants to hear of them leaves a text for their numbers.
void KXX_Notify(KXSession* s, int32_t notice) {
  // Adds one character for each notice, so 1 and then 3 leave "13"; only 0 to 9 come out as
  // digits. The host must keep its string alive for as long as notices can arrive.
  if (auto* heard = static_cast<std::string*>(s->GetProp(T("notices")))) *heard += char('0' + notice);
}
