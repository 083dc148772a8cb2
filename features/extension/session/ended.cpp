// A host or extension may still use its session when the session has ended. So an object that refuses everything is
// left in the same place in memory, and a late call gets an error instead of a crash.
#include <deque>
#include <mutex>

#include "features/extension/session/context.h"

namespace kx::extension {
namespace {

// Answers each session function with a refusal and does nothing else: null for pointers, KX_NO_ID
// for IDs, KXT_VOID for types, -1 for the value of an enum item, 0 for other numbers and
// KXR_NO_RUNTIME for a status. leave_ended_session() builds such an object over the memory of a
// session that is over, so the pointer that a host still holds leads to these functions. The place
// then waits in a queue, from which place_for_session() takes memory for new sessions. The class
// has no members of its own, so calls from several threads need no lock.
template <class Char>
class EndedSession final : public KXSessionOf<Char> {
 public:
  // Must not free anything: the memory belongs to the queue in ended_places() and may be given to
  // a later session. A second release has no effect either.
  void Release() override {}
  KXClass* GetClass(KXObject*) override { return nullptr; }
  KXGroup* GetSystemGroup() override { return nullptr; }
  KXId GetMethodID(KXClass*, const Char*, int32_t, const Char*, KXBool) override { return KX_NO_ID; }
  KXId GetMethodIDByArgTypes(KXClass*, const Char*, int32_t, const Char*) override { return KX_NO_ID; }
  KXId GetEventID(KXClass*, const Char*) override { return KX_NO_ID; }
  // The KXCallInfo is left as it was, so after this status there is nothing to invoke.
  // FreeCallInfo() may still be called and does nothing.
  int32_t InitCallInfo(KXClass*, KXId, KXCallInfo*) override { return KXR_NO_RUNTIME; }
  void FreeCallInfo(KXCallInfo*) override {}
  void AddLocalRef(KXObject*) override {}
  void RemoveLocalRef(KXObject*) override {}
  void AddGlobalRef(KXObject*) override {}
  void RemoveGlobalRef(KXObject*) override {}
  int32_t PushLocalFrame() override { return 0; }
  void PopLocalFrame() override {}
  int32_t InvokeClassFunction(KXClass*, KXId, KXCallInfo*) override { return KXR_NO_RUNTIME; }
  int32_t InvokeObjectFunction(KXObject*, KXId, KXCallInfo*) override { return KXR_NO_RUNTIME; }
  int32_t TriggerEvent(KXObject*, KXId, KXCallInfo*) override { return KXR_NO_RUNTIME; }
  // A refused call raises no exception. A caller that looks only for exceptions sees none, and has
  // to go by the KXR_NO_RUNTIME, null or KX_NO_ID that the call itself answered.
  KXBool HasExceptionThrown() override { return 0; }
  KXObject* GetException() override { return nullptr; }
  void ClearException() override {}
  void ThrowException(KXObject*) override {}
  KXGroup* GetCurrGroup() override { return nullptr; }
  KXGroup* FindGroup(const Char*, int32_t) override { return nullptr; }
  KXClass* FindClass(KXGroup*, const Char*) override { return nullptr; }
  KXClass* FindClassByClassID(KXGroup*, uint16_t) override { return nullptr; }
  const Char* GetClassName(KXClass*) override { return nullptr; }
  KXClass* GetSuperclass(KXClass*) override { return nullptr; }
  KXClass* GetSystemClass(KXClass*) override { return nullptr; }
  KXBool IsAutoInstantiate(KXClass*) override { return 0; }
  KXObject* NewObject(KXClass*) override { return nullptr; }
  KXId GetFieldID(KXClass*, const Char*) override { return KX_NO_ID; }
  uint16_t GetFieldType(KXClass*, KXId) override { return KXT_VOID; }
  uint32_t GetNumOfFields(KXClass*) override { return 0; }
  const Char* GetFieldName(KXClass*, KXId) override { return nullptr; }
  KXBool IsFieldNull(KXObject*, KXId) override { return 0; }
  void SetFieldToNull(KXObject*, KXId) override {}
  KXBool IsFieldArray(KXClass*, KXId) override { return 0; }
  KXBool IsFieldObject(KXClass*, KXId) override { return 0; }
  int32_t UpdateField(KXObject*, KXId) override { return KXR_NO_RUNTIME; }
  KXId GetSharedVarID(KXGroup*, const Char*) override { return KX_NO_ID; }
  uint16_t GetSharedVarType(KXGroup*, KXId) override { return KXT_VOID; }
  KXBool IsSharedVarNull(KXGroup*, KXId) override { return 0; }
  void SetSharedVarToNull(KXGroup*, KXId) override {}
  KXBool IsSharedVarArray(KXGroup*, KXId) override { return 0; }
  KXBool IsSharedVarObject(KXGroup*, KXId) override { return 0; }
  KXId GetGlobalVarID(const Char*) override { return KX_NO_ID; }
  uint16_t GetGlobalVarType(KXId) override { return KXT_VOID; }
  KXBool IsGlobalVarNull(KXId) override { return 0; }
  void SetGlobalVarToNull(KXId) override {}
  KXBool IsGlobalVarArray(KXId) override { return 0; }
  KXBool IsGlobalVarObject(KXId) override { return 0; }
  KXBool IsNativeObject(KXObject*) override { return 0; }
  IKX_Object* GetNativeInterface(KXObject*) override { return nullptr; }
  KXArray* NewBoundedSimpleArray(uint16_t, uint16_t, const KXArrayBound*) override { return nullptr; }
  KXArray* NewUnboundedSimpleArray(uint16_t) override { return nullptr; }
  KXArray* NewBoundedObjectArray(KXClass*, uint16_t, const KXArrayBound*) override { return nullptr; }
  KXArray* NewUnboundedObjectArray(KXClass*) override { return nullptr; }
  int32_t GetArrayLength(KXArray*) override { return 0; }
  KXArrayInfo* GetArrayInfo(KXArray*) override { return nullptr; }
  void ReleaseArrayInfo(KXArrayInfo*) override {}
  KXBool IsArrayItemNull(KXArray*, const int32_t*) override { return 0; }
  void SetArrayItemToNull(KXArray*, const int32_t*) override {}
  uint16_t GetArrayItemType(KXArray*, const int32_t*) override { return KXT_VOID; }
  KXString* NewString(const Char*) override { return nullptr; }
  int32_t SetString(KXString*, const Char*) override { return KXR_NO_RUNTIME; }
  // The length is 0, but GetString() answers null and not an empty text, so a caller has to test
  // the pointer before it reads. GetBlobLength() and GetBlob() make the same pair.
  int32_t GetStringLength(KXString*) override { return 0; }
  const Char* GetString(KXString*) override { return nullptr; }
  KXBlob* NewBlob(const void*, int32_t) override { return nullptr; }
  int32_t SetBlob(KXBlob*, const void*, int32_t) override { return KXR_NO_RUNTIME; }
  int32_t GetBlobLength(KXBlob*) override { return 0; }
  const void* GetBlob(KXBlob*) override { return nullptr; }
  KXDate* NewDate() override { return nullptr; }
  KXTime* NewTime() override { return nullptr; }
  KXDateTime* NewDateTime() override { return nullptr; }
  int32_t SetDate(KXDate*, int16_t, int16_t, int16_t) override { return KXR_NO_RUNTIME; }
  int32_t SetTime(KXTime*, int16_t, int16_t, double) override { return KXR_NO_RUNTIME; }
  int32_t SetDateTime(KXDateTime*, int16_t, int16_t, int16_t, int16_t, int16_t, double) override {
    return KXR_NO_RUNTIME;
  }
  int32_t CopyDateTime(KXDateTime*, KXDateTime*) override { return KXR_NO_RUNTIME; }
  // The parts are not written. After KXR_NO_RUNTIME the caller's variables hold what they held
  // before, and the same goes for SplitTime() and SplitDateTime().
  int32_t SplitDate(KXDate*, int16_t*, int16_t*, int16_t*) override { return KXR_NO_RUNTIME; }
  int32_t SplitTime(KXTime*, int16_t*, int16_t*, double*) override { return KXR_NO_RUNTIME; }
  int32_t SplitDateTime(KXDateTime*, int16_t*, int16_t*, int16_t*, int16_t*, int16_t*, double*) override {
    return KXR_NO_RUNTIME;
  }
  const Char* GetDateString(KXDate*) override { return nullptr; }
  void ReleaseDateString(const Char*) override {}
  const Char* GetTimeString(KXTime*) override { return nullptr; }
  void ReleaseTimeString(const Char*) override {}
  const Char* GetDateTimeString(KXDateTime*) override { return nullptr; }
  void ReleaseDateTimeString(const Char*) override {}
  KXDecimal* NewDecimal() override { return nullptr; }
  int32_t SetDecimal(KXDecimal*, const Char*) override { return KXR_NO_RUNTIME; }
  const Char* GetDecimalString(KXDecimal*) override { return nullptr; }
  void ReleaseDecimalString(const Char*) override {}
  KXObject* NewProxyObject(KXClass*) override { return nullptr; }
  int32_t SetProxyNativeObject(KXObject*, IKX_Marshaler*) override { return KXR_NO_RUNTIME; }
  IKX_Marshaler* GetProxyNativeObject(KXObject*) override { return nullptr; }
  IKX_Value* AcquireValue(IKX_Value*) override { return nullptr; }
  IKX_Value* AcquireArrayItemValue(KXArray*, const int32_t*) override { return nullptr; }
  void SetValue(IKX_Value*, IKX_Value*) override {}
  void SetArrayItemValue(KXArray*, const int32_t*, IKX_Value*) override {}
  void ReleaseValue(IKX_Value*) override {}
  void SetProp(const Char*, void*) override {}
  void* GetProp(const Char*) override { return nullptr; }
  void RemoveProp(const Char*) override {}
  KXBool ProcessMessage() override { return 0; }
  int32_t GetEnumItemValue(const Char*, const Char*) override { return -1; }
  const Char* GetEnumItemName(const Char*, int32_t) override { return nullptr; }
  IKX_Value* GetFieldAsValue(KXObject*, KXId, KXBool*) override { return nullptr; }
  IKX_Value* GetSharedVarAsValue(KXGroup*, KXId, KXBool*) override { return nullptr; }
  IKX_Value* GetGlobalVarAsValue(KXId, KXBool*) override { return nullptr; }
  IKX_Value* GetArrayItemAsValue(KXArray*, const int32_t*, KXBool*) override { return nullptr; }
  KXObject* CreateResultSet(IKX_ResultSetAccessor*) override { return nullptr; }
  IKX_ResultSetAccessor* GetResultSet(KXObject*) override { return nullptr; }
  void ReleaseResultSet(IKX_ResultSetAccessor*) override {}
  void Reserved268() override {}
  void Reserved269() override {}
  void Reserved270() override {}
  const void* GetHandleData(const void*) override { return nullptr; }
  int32_t ReleaseString(KXString*) override { return KXR_NO_RUNTIME; }
  int32_t ReleaseBlob(KXBlob*) override { return KXR_NO_RUNTIME; }
  int32_t ReleaseDate(KXDate*) override { return KXR_NO_RUNTIME; }
  int32_t ReleaseTime(KXTime*) override { return KXR_NO_RUNTIME; }
  int32_t ReleaseDateTime(KXDateTime*) override { return KXR_NO_RUNTIME; }

  // The typed families: a function for each type of value. The lists of types are in kx/extension.h.
#define KX_ADD(Name, Type) \
  int32_t Add##Name##Argument(KXCallInfo*, Type, KXBool) override { return KXR_NO_RUNTIME; }
  // Each list runs the macro once per type, so a type added to a list gets its refusal here
  // without further work. Setters answer KXR_NO_RUNTIME. Getters answer `{}`, the empty value of
  // the type, and leave the KXBool untouched, so the flag doesn't tell whether the value is real.
  KX_SETTERS(KX_ADD)
#define KX_GET(Name, Type)                                                   \
  Type Get##Name##Field(KXObject*, KXId, KXBool*) override { return {}; }    \
  Type Get##Name##SharedVar(KXGroup*, KXId, KXBool*) override { return {}; } \
  Type Get##Name##GlobalVar(KXId, KXBool*) override { return {}; }
  KX_GETTERS(KX_GET)
#define KX_SET(Name, Type)                                                               \
  int32_t Set##Name##Field(KXObject*, KXId, Type) override { return KXR_NO_RUNTIME; }    \
  int32_t Set##Name##SharedVar(KXGroup*, KXId, Type) override { return KXR_NO_RUNTIME; } \
  int32_t Set##Name##GlobalVar(KXId, Type) override { return KXR_NO_RUNTIME; }
  KX_SETTERS(KX_SET)
#define KX_GET_ITEM(Name, Type) \
  Type Get##Name##ArrayItem(KXArray*, const int32_t*, KXBool*) override { return {}; }
  KX_ITEM_GETTERS(KX_GET_ITEM)
#define KX_SET_ITEM(Name, Type) \
  int32_t Set##Name##ArrayItem(KXArray*, const int32_t*, Type) override { return KXR_NO_RUNTIME; }
  KX_ITEM_SETTERS(KX_SET_ITEM)
#undef KX_ADD
#undef KX_GET
#undef KX_SET
#undef KX_GET_ITEM
#undef KX_SET_ITEM
};

// The places of sessions that have ended. The oldest place is used again only when there are many, so that a late call
// finds an ended session and not a new one.
struct EndedPlaces {
  std::mutex mutex;
  // Oldest first: leave_ended_session() adds at the back and place_for_session() takes from the
  // front, both under `mutex`. Each place here already holds a finished EndedSession, of either
  // text type. A place leaves the queue only to be used again, so the memory is never given back
  // to the heap.
  std::deque<void*> all;
};
// The first call makes the object, and C++ lets only one thread do so while others wait. As it is
// never deleted, the mutex and the queue still work while static objects are being destroyed.
EndedPlaces& ended_places() {
  static auto* const places = new EndedPlaces;  // hosts may call as late as at exit
  return *places;
}

}  // namespace

// Gives raw memory of session_size bytes, in which the caller builds its session. With 9,999
// places in the queue it allocates; with 10,000 it takes the front one, after which at least 9,999
// others have been queued. Until the caller builds over it, a late call there still meets an
// EndedSession.
void* place_for_session() {
  constexpr size_t resting = 10000;  // so many places, 160 KB, wait before the oldest is used again
  EndedPlaces& ended = ended_places();
  const std::lock_guard lock(ended.mutex);
  if (ended.all.size() < resting) return ::operator new(session_size);
  // No destructor is run for the EndedSession in this place: it holds nothing that would need one.
  void* const oldest = ended.all.front();
  ended.all.pop_front();
  return oldest;
}

// The caller must be done with the old object at `place`, as its destructor isn't run here. Each
// session may be left only once: a place that was queued twice would later be given to two
// sessions.
template <class Char>
void leave_ended_session(void* place) {
  // Both text types share the queue, so each must fit in a block of the common size, or the next
  // line would write past its end.
  static_assert(sizeof(EndedSession<Char>) <= session_size);
  // Built before the place is queued. Once it is in the queue, another thread may take it for a
  // new session, and building then would overwrite that session.
  new (place) EndedSession<Char>;
  EndedPlaces& ended = ended_places();
  const std::lock_guard lock(ended.mutex);
  ended.all.push_back(place);
}
template void leave_ended_session<char>(void*);
template void leave_ended_session<char16_t>(void*);

}  // namespace kx::extension
