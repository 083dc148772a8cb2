// The functions of include/kx/automation.h for programs that have a session of their own: they call scripts with
// VARIANTs.
#include "features/ole/client/dispatcher.h"
#include "features/ole/server/server.h"
#include "runtime/model/rights.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/typedef/ids/contextinformation.h"
#include "runtime/typedef/ids/service.h"
#include "runtime/typedef/ids/types.h"

using namespace kx;
using namespace kx::ole;

// Calls a function or event. `given` is one array with all arguments; those that the script has changed are put back
// there.
HRESULT KXOLE_InvokeKXFunction(ObThis* s, OB_OBJECT_BASE* object, void*, int32_t is_event, const OLECHAR* name,
                               int32_t count, VARIANT* given, VARIANT* result) {
  if (!is_usable(s, object) || !name) return DISP_E_EXCEPTION;
  uint32_t used = 0;
  VARIANT* elements = nullptr;
  if (count > 0) {
    if (!given || given->vt != (VT_ARRAY | VT_VARIANT) || !given->parray) return DISP_E_EXCEPTION;
    used = std::min(uint32_t(count), given->parray->cElements);
    elements = static_cast<VARIANT*>(given->parray->pvData);
  }

  // During the call, the thread works for this session, whose scripts run even if the application is ending. When the
  // outermost of such calls is over, a pending exception is dealt with.
  const ThreadBinding binding(s);
  const RunsAllTheSame runs(s);
  const RtLevelGuard outside(s);
  std::vector<Symbol> table;  // stays empty for an event
  if (!is_event) table = BuildSymbolTable(s, object);
  const RT_ROUTINE_INFO* const routine = only_function(table, name, used);
  CallArguments arguments(s);
  for (uint32_t i = 0; i < used; ++i) {
    if (!add_variant(s, arguments, elements[i], routine, /*by_reference=*/true)) return DISP_E_EXCEPTION;
  }
  const CallOutcome called = call_by_name(s, object, is_event, name, arguments);
  if (called.status != call_done) return S_OK;  // the session itself tells of the error

  if (result && called.succeeded()) *result = KXOLE_ObDataToVariant(s, called.value()).value_or(Variant()).take();
  for (uint32_t i = 0; i < used; ++i) {
    std::optional<Variant> changed = KXOLE_ObDataToVariant(s, arguments[i], /*wrap=*/true);
    if (!changed) continue;
    if (elements[i].vt & VT_BYREF) com::store_through(elements[i], std::move(*changed));
    else com::set_element(*given->parray, i, std::move(*changed));
  }
  return S_OK;
}

int32_t KXOLE_InvokeKXTimer(ObThis* s, OB_OBJECT_BASE* window, void*, int32_t interval) {
  if (!is_usable(s, window) || !is_a(s, window, ids::type::window)) return -1;
  const ThreadBinding binding(s);
  const RtLevelGuard outside(s);
  CallArguments arguments(s, {node_long(interval), node_of(window)});
  const CallReceiver global_functions{nullptr, class_handle(s->typedef_group_id, ids::type::systemfunctions)};
  const CallOutcome called = rtRoutineExecByName(s, global_functions, u"Timer", arguments);
  return called.status == call_done ? 1 : -1;
}

int32_t KXOLE_ObGlobalRefInLib(ObThis* s, const OLECHAR* library, const OLECHAR* const* names, int32_t count) {
  if (!is_usable(s) || !library || !names) return 0;
  for (int32_t i = 0; i < count; ++i)
    if (names[i] && ob_global_reference_in_lib(s, library, names[i], ids::type::application)) return 1;
  return 0;
}

HRESULT KXOLE_CreateHostObject(ObThis* s, OB_OBJECT_BASE** out, IDispatch* given) {
  if (!is_usable(s) || !out) return E_FAIL;
  const ThreadBinding binding(s);
  *out = nullptr;
  if (given) *out = create_oleobject(s, given);
  return *out ? S_OK : E_FAIL;
}

KXOleErrorCallback KXOLE_AccessErrCallBack(ObThis* s, KXOleErrorCallback callback, int32_t set) {
  if (!is_usable(s)) return nullptr;
  if (!set) return s->host_error_callback;
  s->host_error_callback = callback;
  return nullptr;
}

int32_t KXOLE_SetSecureMode(ObThis* s, int32_t on) {
  constexpr uint32_t unused_bit = 0x20;  // hosts know the number that is answered, so this bit stays out of it
  constexpr uint32_t secured = any_restriction & ~(no_printing | unused_bit);
  if (!is_usable(s)) return 0;
  s->restrictions = on ? secured : 0;
  return int32_t(s->restrictions);
}

// An array of bytes may be meant as a blob or as an array, which only the function's declaration tells. The flag of an
// argument is set if it is a blob.
int32_t KXOLE_CheckFuncConvertToBlob(ObThis* s, OB_OBJECT_BASE* object, const OLECHAR* name, const VARIANT* arguments,
                                     int32_t count, int32_t* flags) {
  if (count < 1) return 0;
  if (!is_usable(s, object) || !name || !arguments || !flags) return E_POINTER;
  const std::vector<Symbol> table = BuildSymbolTable(s, object);
  const RT_ROUTINE_INFO* const routine = only_function(table, name, size_t(count));
  for (int32_t i = 0; i < count; ++i) {
    const bool is_bytes = com::dereferenced(arguments[i]).vt == (VT_ARRAY | VT_UI1);
    const int32_t place = count - 1 - i;  // the arguments come in reverse
    flags[i] = 0;
    if (routine && is_bytes) flags[i] = routine->arguments[size_t(place)].type == type_blob;
  }
  return 0;
}

// Fills in an object of class contextinformation. Hosts can't fill in objects of the two other classes.
HRESULT KXOLE_InitContextInfo(ObThis* s, void*, OB_OBJECT_BASE** object, int16_t error_code, uint32_t handle) {
  if (!object || !is_usable(s, *object)) return E_INVALIDARG;
  if (!is_a(s, *object, ids::type::contextinformation)) return E_INVALIDARG;
  ob_set_int_field(*object, ids::service::errorcode, error_code);
  ob_set_ulong_field(*object, ids::contextinformation::handle, handle);
  return S_OK;
}
HRESULT KXOLE_InitContextKeyword(ObThis*, void*, OB_OBJECT_BASE**, uint32_t) { return E_FAIL; }
HRESULT KXOLE_InitContextInet(ObThis*, void*, OB_OBJECT_BASE**, uint32_t) { return E_FAIL; }

HRESULT KXOLE_GetDefaultPropertyString(ObThis* s, OB_OBJECT_BASE* object, BSTR* out) {
  if (!is_usable(s, object) || !out) return E_POINTER;
  const std::optional<std::u16string> text = default_text(s, object);
  *out = nullptr;
  if (text) *out = com::new_text(*text);
  return *out ? S_OK : E_FAIL;
}
