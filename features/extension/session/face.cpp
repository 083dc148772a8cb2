// What extensions and hosts have as their session. It passes each operation on to the session (session.cpp), unless
// that has ended or another thread is at work there: foreign code may call at any time, and gets a refusal, not a
// crash.
#include "features/extension/session/context.h"

namespace kx::extension {
namespace {

// Stands between foreign code and a session: each function hands its arguments, in order, to
// pass(), which takes a turn, calls the function of the same name on `session` and answers its
// result. Without a turn, pass() leaves the session alone and answers a refusal. That is 0, null
// or nothing, unless the function names another as the second template argument; the named ones
// are those that EndedSession in ended.cpp gives. new_face() makes a face, end_face() ends it and
// hands back the session behind it, and context_of() gets from a face to its context.
template <class Char>
class Face final : public KXSessionOf<Char>, public ForForeignCode {
  using Session = KXSessionOf<Char>;

 public:
  // The session is held by reference and not owned: it has to stay alive for as long as the face
  // can still give turns.
  Face(Context& context, Session& session) : ForForeignCode(context), session(session) {}
  // Public because end_face() reads it to give it back. Inside the class only pass() uses it, once
  // it has a turn; a new function that used it directly would skip that check.
  Session& session;  // only for who has a turn

  void Release() override { pass<&Session::Release>(); }
  KXClass* GetClass(KXObject* a) override { return pass<&Session::GetClass>(a); }
  KXGroup* GetSystemGroup() override { return pass<&Session::GetSystemGroup>(); }
  // KX_NO_ID is named as the refusal because pass() would otherwise answer its default, 0. The
  // other functions that look up an ID do the same, so a refused lookup gives the same answer as
  // an ended session.
  KXId GetMethodID(KXClass* a, const Char* b, int32_t c, const Char* d, KXBool e) override {
    return pass<&Session::GetMethodID, KX_NO_ID>(a, b, c, d, e);
  }
  KXId GetMethodIDByArgTypes(KXClass* a, const Char* b, int32_t c, const Char* d) override {
    return pass<&Session::GetMethodIDByArgTypes, KX_NO_ID>(a, b, c, d);
  }
  KXId GetEventID(KXClass* a, const Char* b) override { return pass<&Session::GetEventID, KX_NO_ID>(a, b); }
  int32_t InitCallInfo(KXClass* a, KXId b, KXCallInfo* c) override {
    return pass<&Session::InitCallInfo, KXR_NO_RUNTIME>(a, b, c);
  }
  // A function without a result can't report a refusal. Here and in the other void functions, such
  // as AddGlobalRef() or SetFieldToNull(), a refused call has no effect and the caller isn't told.
  void FreeCallInfo(KXCallInfo* a) override { pass<&Session::FreeCallInfo>(a); }
  void AddLocalRef(KXObject* a) override { pass<&Session::AddLocalRef>(a); }
  void RemoveLocalRef(KXObject* a) override { pass<&Session::RemoveLocalRef>(a); }
  void AddGlobalRef(KXObject* a) override { pass<&Session::AddGlobalRef>(a); }
  void RemoveGlobalRef(KXObject* a) override { pass<&Session::RemoveGlobalRef>(a); }
  int32_t PushLocalFrame() override { return pass<&Session::PushLocalFrame>(); }
  void PopLocalFrame() override { pass<&Session::PopLocalFrame>(); }
  // The turn lasts until the session's function has returned, however long the invoked code runs,
  // because `turn` in pass() lives until then. Calls from another thread can be refused all that
  // time. The same goes for InvokeObjectFunction() and TriggerEvent().
  int32_t InvokeClassFunction(KXClass* a, KXId b, KXCallInfo* c) override {
    return pass<&Session::InvokeClassFunction, KXR_NO_RUNTIME>(a, b, c);
  }
  int32_t InvokeObjectFunction(KXObject* a, KXId b, KXCallInfo* c) override {
    return pass<&Session::InvokeObjectFunction, KXR_NO_RUNTIME>(a, b, c);
  }
  int32_t TriggerEvent(KXObject* a, KXId b, KXCallInfo* c) override {
    return pass<&Session::TriggerEvent, KXR_NO_RUNTIME>(a, b, c);
  }
  // A refusal reads as "no exception". So 0 shows that nothing was thrown only if this thread
  // could use the session, and the null from GetException() is just as ambiguous.
  KXBool HasExceptionThrown() override { return pass<&Session::HasExceptionThrown>(); }
  KXObject* GetException() override { return pass<&Session::GetException>(); }
  void ClearException() override { pass<&Session::ClearException>(); }
  void ThrowException(KXObject* a) override { pass<&Session::ThrowException>(a); }
  KXGroup* GetCurrGroup() override { return pass<&Session::GetCurrGroup>(); }
  KXGroup* FindGroup(const Char* a, int32_t b) override { return pass<&Session::FindGroup>(a, b); }
  KXClass* FindClass(KXGroup* a, const Char* b) override { return pass<&Session::FindClass>(a, b); }
  KXClass* FindClassByClassID(KXGroup* a, uint16_t b) override { return pass<&Session::FindClassByClassID>(a, b); }
  const Char* GetClassName(KXClass* a) override { return pass<&Session::GetClassName>(a); }
  KXClass* GetSuperclass(KXClass* a) override { return pass<&Session::GetSuperclass>(a); }
  KXClass* GetSystemClass(KXClass* a) override { return pass<&Session::GetSystemClass>(a); }
  KXBool IsAutoInstantiate(KXClass* a) override { return pass<&Session::IsAutoInstantiate>(a); }
  KXObject* NewObject(KXClass* a) override { return pass<&Session::NewObject>(a); }
  KXId GetFieldID(KXClass* a, const Char* b) override { return pass<&Session::GetFieldID, KX_NO_ID>(a, b); }
  uint16_t GetFieldType(KXClass* a, KXId b) override { return pass<&Session::GetFieldType>(a, b); }
  uint32_t GetNumOfFields(KXClass* a) override { return pass<&Session::GetNumOfFields>(a); }
  const Char* GetFieldName(KXClass* a, KXId b) override { return pass<&Session::GetFieldName>(a, b); }
  KXBool IsFieldNull(KXObject* a, KXId b) override { return pass<&Session::IsFieldNull>(a, b); }
  void SetFieldToNull(KXObject* a, KXId b) override { pass<&Session::SetFieldToNull>(a, b); }
  KXBool IsFieldArray(KXClass* a, KXId b) override { return pass<&Session::IsFieldArray>(a, b); }
  KXBool IsFieldObject(KXClass* a, KXId b) override { return pass<&Session::IsFieldObject>(a, b); }
  int32_t UpdateField(KXObject* a, KXId b) override { return pass<&Session::UpdateField, KXR_NO_RUNTIME>(a, b); }
  KXId GetSharedVarID(KXGroup* a, const Char* b) override { return pass<&Session::GetSharedVarID, KX_NO_ID>(a, b); }
  uint16_t GetSharedVarType(KXGroup* a, KXId b) override { return pass<&Session::GetSharedVarType>(a, b); }
  KXBool IsSharedVarNull(KXGroup* a, KXId b) override { return pass<&Session::IsSharedVarNull>(a, b); }
  void SetSharedVarToNull(KXGroup* a, KXId b) override { pass<&Session::SetSharedVarToNull>(a, b); }
  KXBool IsSharedVarArray(KXGroup* a, KXId b) override { return pass<&Session::IsSharedVarArray>(a, b); }
  KXBool IsSharedVarObject(KXGroup* a, KXId b) override { return pass<&Session::IsSharedVarObject>(a, b); }
  KXId GetGlobalVarID(const Char* a) override { return pass<&Session::GetGlobalVarID, KX_NO_ID>(a); }
  uint16_t GetGlobalVarType(KXId a) override { return pass<&Session::GetGlobalVarType>(a); }
  KXBool IsGlobalVarNull(KXId a) override { return pass<&Session::IsGlobalVarNull>(a); }
  void SetGlobalVarToNull(KXId a) override { pass<&Session::SetGlobalVarToNull>(a); }
  KXBool IsGlobalVarArray(KXId a) override { return pass<&Session::IsGlobalVarArray>(a); }
  KXBool IsGlobalVarObject(KXId a) override { return pass<&Session::IsGlobalVarObject>(a); }
  KXBool IsNativeObject(KXObject* a) override { return pass<&Session::IsNativeObject>(a); }
  IKX_Object* GetNativeInterface(KXObject* a) override { return pass<&Session::GetNativeInterface>(a); }
  KXArray* NewBoundedSimpleArray(uint16_t a, uint16_t b, const KXArrayBound* c) override {
    return pass<&Session::NewBoundedSimpleArray>(a, b, c);
  }
  KXArray* NewUnboundedSimpleArray(uint16_t a) override { return pass<&Session::NewUnboundedSimpleArray>(a); }
  KXArray* NewBoundedObjectArray(KXClass* a, uint16_t b, const KXArrayBound* c) override {
    return pass<&Session::NewBoundedObjectArray>(a, b, c);
  }
  KXArray* NewUnboundedObjectArray(KXClass* a) override { return pass<&Session::NewUnboundedObjectArray>(a); }
  // 0 is the answer both for an empty array and for a refusal, so a loop over the items makes no
  // pass in either case. GetStringLength() and GetBlobLength() refuse in the same way.
  int32_t GetArrayLength(KXArray* a) override { return pass<&Session::GetArrayLength>(a); }
  KXArrayInfo* GetArrayInfo(KXArray* a) override { return pass<&Session::GetArrayInfo>(a); }
  void ReleaseArrayInfo(KXArrayInfo* a) override { pass<&Session::ReleaseArrayInfo>(a); }
  KXBool IsArrayItemNull(KXArray* a, const int32_t* b) override { return pass<&Session::IsArrayItemNull>(a, b); }
  void SetArrayItemToNull(KXArray* a, const int32_t* b) override { pass<&Session::SetArrayItemToNull>(a, b); }
  uint16_t GetArrayItemType(KXArray* a, const int32_t* b) override { return pass<&Session::GetArrayItemType>(a, b); }
  KXString* NewString(const Char* a) override { return pass<&Session::NewString>(a); }
  int32_t SetString(KXString* a, const Char* b) override { return pass<&Session::SetString, KXR_NO_RUNTIME>(a, b); }
  int32_t GetStringLength(KXString* a) override { return pass<&Session::GetStringLength>(a); }
  const Char* GetString(KXString* a) override { return pass<&Session::GetString>(a); }
  KXBlob* NewBlob(const void* a, int32_t b) override { return pass<&Session::NewBlob>(a, b); }
  int32_t SetBlob(KXBlob* a, const void* b, int32_t c) override {
    return pass<&Session::SetBlob, KXR_NO_RUNTIME>(a, b, c);
  }
  int32_t GetBlobLength(KXBlob* a) override { return pass<&Session::GetBlobLength>(a); }
  const void* GetBlob(KXBlob* a) override { return pass<&Session::GetBlob>(a); }
  KXDate* NewDate() override { return pass<&Session::NewDate>(); }
  KXTime* NewTime() override { return pass<&Session::NewTime>(); }
  KXDateTime* NewDateTime() override { return pass<&Session::NewDateTime>(); }
  int32_t SetDate(KXDate* a, int16_t b, int16_t c, int16_t d) override {
    return pass<&Session::SetDate, KXR_NO_RUNTIME>(a, b, c, d);
  }
  int32_t SetTime(KXTime* a, int16_t b, int16_t c, double d) override {
    return pass<&Session::SetTime, KXR_NO_RUNTIME>(a, b, c, d);
  }
  int32_t SetDateTime(KXDateTime* a, int16_t b, int16_t c, int16_t d, int16_t e, int16_t f, double g) override {
    return pass<&Session::SetDateTime, KXR_NO_RUNTIME>(a, b, c, d, e, f, g);
  }
  int32_t CopyDateTime(KXDateTime* a, KXDateTime* b) override {
    return pass<&Session::CopyDateTime, KXR_NO_RUNTIME>(a, b);
  }
  // On a refusal the parts are not written, since only the session writes through these pointers.
  // The caller must look at the status before it uses them.
  int32_t SplitDate(KXDate* a, int16_t* b, int16_t* c, int16_t* d) override {
    return pass<&Session::SplitDate, KXR_NO_RUNTIME>(a, b, c, d);
  }
  int32_t SplitTime(KXTime* a, int16_t* b, int16_t* c, double* d) override {
    return pass<&Session::SplitTime, KXR_NO_RUNTIME>(a, b, c, d);
  }
  int32_t SplitDateTime(KXDateTime* a, int16_t* b, int16_t* c, int16_t* d, int16_t* e, int16_t* f, double* g) override {
    return pass<&Session::SplitDateTime, KXR_NO_RUNTIME>(a, b, c, d, e, f, g);
  }
  const Char* GetDateString(KXDate* a) override { return pass<&Session::GetDateString>(a); }
  void ReleaseDateString(const Char* a) override { pass<&Session::ReleaseDateString>(a); }
  const Char* GetTimeString(KXTime* a) override { return pass<&Session::GetTimeString>(a); }
  void ReleaseTimeString(const Char* a) override { pass<&Session::ReleaseTimeString>(a); }
  const Char* GetDateTimeString(KXDateTime* a) override { return pass<&Session::GetDateTimeString>(a); }
  void ReleaseDateTimeString(const Char* a) override { pass<&Session::ReleaseDateTimeString>(a); }
  KXDecimal* NewDecimal() override { return pass<&Session::NewDecimal>(); }
  int32_t SetDecimal(KXDecimal* a, const Char* b) override { return pass<&Session::SetDecimal, KXR_NO_RUNTIME>(a, b); }
  const Char* GetDecimalString(KXDecimal* a) override { return pass<&Session::GetDecimalString>(a); }
  void ReleaseDecimalString(const Char* a) override { pass<&Session::ReleaseDecimalString>(a); }
  KXObject* NewProxyObject(KXClass* a) override { return pass<&Session::NewProxyObject>(a); }
  int32_t SetProxyNativeObject(KXObject* a, IKX_Marshaler* b) override {
    return pass<&Session::SetProxyNativeObject, KXR_NO_RUNTIME>(a, b);
  }
  IKX_Marshaler* GetProxyNativeObject(KXObject* a) override { return pass<&Session::GetProxyNativeObject>(a); }
  IKX_Value* AcquireValue(IKX_Value* a) override { return pass<&Session::AcquireValue>(a); }
  IKX_Value* AcquireArrayItemValue(KXArray* a, const int32_t* b) override {
    return pass<&Session::AcquireArrayItemValue>(a, b);
  }
  void SetValue(IKX_Value* a, IKX_Value* b) override { pass<&Session::SetValue>(a, b); }
  void SetArrayItemValue(KXArray* a, const int32_t* b, IKX_Value* c) override {
    pass<&Session::SetArrayItemValue>(a, b, c);
  }
  void ReleaseValue(IKX_Value* a) override { pass<&Session::ReleaseValue>(a); }
  void SetProp(const Char* a, void* b) override { pass<&Session::SetProp>(a, b); }
  void* GetProp(const Char* a) override { return pass<&Session::GetProp>(a); }
  void RemoveProp(const Char* a) override { pass<&Session::RemoveProp>(a); }
  KXBool ProcessMessage() override { return pass<&Session::ProcessMessage>(); }
  // With -1 as the refusal, pass() finds `refused != 0` and answers int32_t(-1). Without it the
  // answer would be 0, which could be the value of a real item.
  int32_t GetEnumItemValue(const Char* a, const Char* b) override { return pass<&Session::GetEnumItemValue, -1>(a, b); }
  const Char* GetEnumItemName(const Char* a, int32_t b) override { return pass<&Session::GetEnumItemName>(a, b); }
  // On a refusal the answer is null and the KXBool isn't set, so the caller must test the pointer
  // first. The other functions that answer a value this way behave the same.
  IKX_Value* GetFieldAsValue(KXObject* a, KXId b, KXBool* c) override {
    return pass<&Session::GetFieldAsValue>(a, b, c);
  }
  IKX_Value* GetSharedVarAsValue(KXGroup* a, KXId b, KXBool* c) override {
    return pass<&Session::GetSharedVarAsValue>(a, b, c);
  }
  IKX_Value* GetGlobalVarAsValue(KXId a, KXBool* b) override { return pass<&Session::GetGlobalVarAsValue>(a, b); }
  IKX_Value* GetArrayItemAsValue(KXArray* a, const int32_t* b, KXBool* c) override {
    return pass<&Session::GetArrayItemAsValue>(a, b, c);
  }
  KXObject* CreateResultSet(IKX_ResultSetAccessor* a) override { return pass<&Session::CreateResultSet>(a); }
  IKX_ResultSetAccessor* GetResultSet(KXObject* a) override { return pass<&Session::GetResultSet>(a); }
  void ReleaseResultSet(IKX_ResultSetAccessor* a) override { pass<&Session::ReleaseResultSet>(a); }
  void Reserved268() override { pass<&Session::Reserved268>(); }
  void Reserved269() override { pass<&Session::Reserved269>(); }
  void Reserved270() override { pass<&Session::Reserved270>(); }
  const void* GetHandleData(const void* a) override { return pass<&Session::GetHandleData>(a); }
  // This release and the four after it answer a status, so a refusal shows as KXR_NO_RUNTIME,
  // unlike with ReleaseDateString() or ReleaseValue(), which answer nothing.
  int32_t ReleaseString(KXString* a) override { return pass<&Session::ReleaseString, KXR_NO_RUNTIME>(a); }
  int32_t ReleaseBlob(KXBlob* a) override { return pass<&Session::ReleaseBlob, KXR_NO_RUNTIME>(a); }
  int32_t ReleaseDate(KXDate* a) override { return pass<&Session::ReleaseDate, KXR_NO_RUNTIME>(a); }
  int32_t ReleaseTime(KXTime* a) override { return pass<&Session::ReleaseTime, KXR_NO_RUNTIME>(a); }
  int32_t ReleaseDateTime(KXDateTime* a) override { return pass<&Session::ReleaseDateTime, KXR_NO_RUNTIME>(a); }

  // The typed families: a function for each type of value. The lists of types are in kx/extension.h.
#define KX_ADD(Name, Type)                                                \
  int32_t Add##Name##Argument(KXCallInfo* a, Type b, KXBool c) override { \
    return pass<&Session::Add##Name##Argument, KXR_NO_RUNTIME>(a, b, c);  \
  }
  // The lists run each macro once per type: for a name X, KX_ADD makes AddXArgument(), which
  // passes on to the session's AddXArgument(). A type added to a list thus gets its functions both
  // here and in EndedSession. Adding and setting refuse with KXR_NO_RUNTIME. Getting names no
  // refusal, as no one constant need suit every type; pass() then makes an empty value of the type
  // in question.
  KX_SETTERS(KX_ADD)
#define KX_GET(Name, Type)                                                                                             \
  Type Get##Name##Field(KXObject* a, KXId b, KXBool* c) override { return pass<&Session::Get##Name##Field>(a, b, c); } \
  Type Get##Name##SharedVar(KXGroup* a, KXId b, KXBool* c) override {                                                  \
    return pass<&Session::Get##Name##SharedVar>(a, b, c);                                                              \
  }                                                                                                                    \
  Type Get##Name##GlobalVar(KXId a, KXBool* b) override { return pass<&Session::Get##Name##GlobalVar>(a, b); }
  KX_GETTERS(KX_GET)
#define KX_SET(Name, Type)                                                \
  int32_t Set##Name##Field(KXObject* a, KXId b, Type c) override {        \
    return pass<&Session::Set##Name##Field, KXR_NO_RUNTIME>(a, b, c);     \
  }                                                                       \
  int32_t Set##Name##SharedVar(KXGroup* a, KXId b, Type c) override {     \
    return pass<&Session::Set##Name##SharedVar, KXR_NO_RUNTIME>(a, b, c); \
  }                                                                       \
  int32_t Set##Name##GlobalVar(KXId a, Type b) override {                 \
    return pass<&Session::Set##Name##GlobalVar, KXR_NO_RUNTIME>(a, b);    \
  }
  KX_SETTERS(KX_SET)
#define KX_GET_ITEM(Name, Type)                                                 \
  Type Get##Name##ArrayItem(KXArray* a, const int32_t* b, KXBool* c) override { \
    return pass<&Session::Get##Name##ArrayItem>(a, b, c);                       \
  }
  KX_ITEM_GETTERS(KX_GET_ITEM)
#define KX_SET_ITEM(Name, Type)                                                 \
  int32_t Set##Name##ArrayItem(KXArray* a, const int32_t* b, Type c) override { \
    return pass<&Session::Set##Name##ArrayItem, KXR_NO_RUNTIME>(a, b, c);       \
  }
  KX_ITEM_SETTERS(KX_SET_ITEM)
#undef KX_ADD
#undef KX_GET
#undef KX_SET
#undef KX_GET_ITEM
#undef KX_SET_ITEM

 private:
  // Answers `refused` where the thread can't use the session.
  template <auto operation, auto refused = 0, class... Arguments>
  auto pass(Arguments... arguments) {
    using Result = decltype((session.*operation)(arguments...));
    // Has to come before any use of the session, which may have ended already; only the turn
    // tells. The object needs a name, because an unnamed one would be destroyed at the end of this
    // statement, and the turn would be over before the operation ran. The decltype above isn't
    // evaluated, so it calls nothing.
    const ForeignTurn turn(*this);
    if constexpr (std::is_void_v<Result>) {
      if (turn) (session.*operation)(arguments...);
    } else {
      // `operation` points to a virtual function of the interface, so `.*` still finds the
      // override in the real session. The result is made before `turn` is destroyed, so the whole
      // operation lies within the turn.
      if (turn) return (session.*operation)(arguments...);
      // SetDate() names KXR_NO_RUNTIME and answers that as an int32_t; GetClass() leaves `refused`
      // at 0 and answers an empty KXClass*, which is null. The choice is made while compiling, so
      // `refused` is converted only where a refusal other than 0 was named. Any other result type
      // just needs an empty value.
      if constexpr (refused != 0) return Result(refused);
      else return Result();
    }
  }
};

}  // namespace

// Makes the face that foreign code gets in place of `session`. Lasting makes the object and has to
// end it too, so the counterpart is end_face() and not delete.
template <class Char>
KXSessionOf<Char>* new_face(Context& context, KXSessionOf<Char>& session) {
  return &Lasting<Face<Char>>::make(context, session);
}
// The template's body is only in this .cpp, so code elsewhere can link to just these two text
// types. IKX_SessionAnsi is KXSessionOf<char>, and IKX_Session is KXSessionOf<char16_t>.
template IKX_SessionAnsi* new_face<char>(Context&, IKX_SessionAnsi&);
template IKX_Session* new_face<char16_t>(Context&, IKX_Session&);

// Ends the face and gives back the session behind it, which the face didn't own. `session` must
// come from new_face() with the same Char: the static_cast checks nothing, and would take a
// pointer to the inner session or to an EndedSession for a face.
template <class Char>
KXSessionOf<Char>& end_face(KXSessionOf<Char>* session) {
  auto& face = static_cast<Face<Char>&>(*session);
  // The return below still reads the face, so end() has to leave its memory and its `session` in
  // place. Were the face deleted here, the reference would have to be fetched first.
  Lasting<Face<Char>>::end(face);
  return face.session;
}
template IKX_SessionAnsi& end_face<char>(IKX_SessionAnsi*);
template IKX_Session& end_face<char16_t>(IKX_Session*);

// Takes only a pointer to a face, since the context is read from the face's own members. The cast
// names Face<char16_t> even where the object is a Face<char>, which the undefined behaviour
// sanitizer could report, hence the attribute. It relies on the same layout for both, so no member
// whose size depends on Char may come before `context`.
[[gnu::no_sanitize("undefined")]] Context& context_of(IKX_Session* session) {
  // `session` may be the one for multibyte texts. Both kinds of faces have the same members, so the context is found in
  // both.
  return *static_cast<Face<char16_t>*>(session)->context;
}

}  // namespace kx::extension
